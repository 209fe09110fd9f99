/*
 * Composes a post of one of three kinds and files it for review. The draft lives in the workspace
 * store and not in component state, so it outlasts this tab; until the first change the store is
 * empty and a constant blank draft stands in. Edits from the account picker, asset browser and
 * fields all go through `change`, and `submit` turns the draft into a request, sends it under an
 * idempotency key and opens the reviews. Picking other accounts drops the music, since which
 * tracks may be used depends on the account.
 */
import type { ReactNode } from 'react';
import { useStore } from '../../../lib/store.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { MatrixAccountPicker } from '../accounts/MatrixAccountPicker.tsx';
import { MatrixAssetBrowser } from '../assets/MatrixAssetBrowser.tsx';
import { matrixRequest } from '../matrixRequest.ts';
import { useIdempotencyKey, useMatrixWorkspace } from '../matrixWorkspace.ts';
import { requestOnce } from '../requestIds.ts';
import { PostFields } from './PostFields.tsx';
import {
  countOf,
  isComplete,
  newDraft,
  type PostKind,
  postKinds,
  type PublishDraft,
  requestOf,
} from './publishDraft.ts';

const kinds = Object.keys(postKinds) as PostKind[];
/**
 * Created once, so that renders without a stored draft share one object instead of getting a new
 * one each time.
 */
const firstDraft = newDraft('traffic');

/** Files a request to publish. Nothing goes out before the space's owner has approved it. */
export function ComposeTab() {
  const { busy, draft: kept } = useMatrixWorkspace();
  const draft = useStore(kept) ?? firstDraft;
  return (
    <div className="grid grid-cols-1 gap-4 text-sm">
      <div className="flex gap-1">
        {kinds.map((choice) => (
          <FilterButton
            key={choice}
            isPressed={draft.kind === choice}
            onClick={() => {
              // Switching the kind discards everything entered, since accounts, assets and modes
              // differ between kinds. Pressing the current kind must therefore do nothing, and a
              // running action blocks the switch.
              if (!busy && draft.kind !== choice) kept.set(newDraft(choice));
            }}
          >
            {postKinds[choice].name}
          </FilterButton>
        ))}
      </div>
      <PostComposer key={draft.kind} draft={draft} />
    </div>
  );
}

function PostComposer({ draft }: { draft: PublishDraft }) {
  const workspace = useMatrixWorkspace();
  const { account, info, perform, busy, go, draft: kept } = workspace;
  const keyFor = useIdempotencyKey('submit');
  const { kind } = draft;
  // Merges into what the store holds now, not into the `draft` of this render, so two changes made
  // before the next render both survive.
  const change = (part: Partial<PublishDraft>) =>
    kept.set({ ...(kept.get() ?? firstDraft), ...part });
  const image = kind === 'image';

  async function submit(): Promise<void> {
    const hasFiled = await perform(async () => {
      // Validation and product checks happen here, inside `perform`, so their errors are reported
      // like those of the request itself.
      const request = await requestOf(draft, workspace);
      const filed = await requestOnce(
        keyFor,
        request,
        (requestId) => matrixRequest(account, 'submit', { ...request, requestId }),
        (answer) => answer?.state === 'rejected' || answer?.state === 'failed',
      );
      // A rejected or failed earlier filing makes `requestOnce` ask anew. Another state than
      // pending thus means that an identical request was already dealt with, and throwing keeps
      // the draft for a deliberate second submission.
      if (filed?.state && filed.state !== 'pending') {
        throw new Error('同样的申请此前已处理，没有重复提交。如需再发布一次，请再次提交。');
      }
    }, '已送交审核，核准之前不会发布。');
    // After a failure the draft and the tab stay as they are, so the user can correct and
    // resubmit.
    if (!hasFiled) return;
    // Whoever looked elsewhere meanwhile may have begun another one.
    if (kept.get() === draft) kept.set(undefined);
    go('reviews');
  }

  return (
    <div className="grid grid-cols-1 gap-6">
      <Section title="1 · 选择账号">
        <MatrixAccountPicker
          type={postKinds[kind].authType}
          multi={!image}
          values={draft.accounts}
          onPick={(accounts) => change({ accounts, music: undefined })}
        />
        {image && (
          <p className="text-xs text-pretty text-text-tertiary">
            图文仅支持有 TikTok 图文带货权限的达人账号。
          </p>
        )}
      </Section>
      <Section title={`2 · 选择${image ? '图片（按勾选顺序）' : '视频'}`}>
        <MatrixAssetBrowser
          image={image}
          selected={draft.assets}
          onPick={(assets) => change({ assets })}
        />
      </Section>
      <Section title="3 · 编辑发布内容">
        <PostFields draft={draft} change={change} />
      </Section>
      <footer className="sticky bottom-0 -mx-3 -mb-6 flex items-center gap-3 border-t bg-background-primary px-3 py-2">
        <output className="min-w-0 flex-1 text-xs text-pretty text-text-secondary tabular-nums">
          {countLine(draft)}
        </output>
        <Button
          size="sm"
          disabled={busy || info.boundCount === 0 || !isComplete(draft)}
          onClick={() => void submit()}
        >
          提交审核
        </Button>
      </footer>
    </div>
  );
}

/**
 * For videos the limit applies to the product of both choices: 2 accounts and 3 videos make 6
 * tasks of at most 100. For images only the pictures count.
 */
function countLine(draft: PublishDraft): string {
  const { kind, accounts, assets } = draft;
  const { most } = postKinds[kind];
  if (kind === 'image') return `${assets.length} 张图片，最多 ${most} 张`;
  const videos = `${accounts.length} 个账号 × ${assets.length} 条视频`;
  return `${videos}，共 ${countOf(draft)} 个任务，最多 ${most} 个`;
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title} className="grid grid-cols-1 gap-2">
    <h4 className="font-semibold">{title}</h4>
    {children}
  </section>
);
