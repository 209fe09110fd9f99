/*
 * Shows the approval checkbox, the outcome of the last action, and the buttons that export the
 * draft or send it to the official account. The desk's state gives the draft of the current
 * channel, and the account's state decides whether sending is on offer. From both comes one step
 * text that says what is still missing. Export needs only content and approval, while sending
 * waits until that text is empty.
 */
import { PackageOpen, SendHorizontal } from 'lucide-react';
import { useId } from 'react';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { notAtOnce } from '../../shell/ui/notAtOnce.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { NoticeText } from '../NoticeText.tsx';
import { CoverPicture } from './CoverPicture.tsx';
import { chosenAccount } from './officialAccount.ts';
import type { PublishingDesk } from './publishingDesk.ts';
import { hasContent, type PublishingDraft } from './publishingDrafts.ts';

/** What a disabled button waits for; empty when nothing is missing. */
function nextStep(draft: PublishingDraft, cover: string | undefined): string {
  // The first gap found wins, in the order content, cover, approval. A complete and approved draft
  // with the cover '  ' still gets the cover message; once the cover holds an ID, the result is
  // ''.
  if (!hasContent(draft)) return '请先填写标题和正文。';
  // Undefined passes, which is how a draft that is not sent from here skips the cover. Only a
  // blank text counts as missing.
  if (cover?.trim() === '') return '请先上传封面。';
  return draft.approved ? '' : '请先核对稿件。';
}

/**
 * The word of a person beside what it unlocks. It stays in view wherever the page is scrolled to, and
 * says what came of the last action.
 */
export function DeliveryBar({ desk }: { desk: PublishingDesk }) {
  const { actions, officialAccount } = desk;
  const { channel, drafts } = useStore(desk.state);
  const account = useStore(officialAccount.state);
  const isBusy = useStore(actions.isBusy);
  const notice = useStore(actions.notice);
  const stepId = useId();
  const draft = drafts[channel];
  const isComplete = hasContent(draft);
  // Until the account has been read there is no send button and export keeps the default look;
  // once sending is possible, export steps back to an outline.
  const sends = channel === 'wechat' && !account.isReading && chosenAccount(account) !== undefined;
  const step = nextStep(draft, sends ? account.cover : undefined);
  return (
    <fieldset
      aria-label="交付"
      disabled={isBusy}
      className="flex min-w-0 flex-wrap items-center gap-x-4 gap-y-2 border-t px-5 py-2.5"
    >
      <Checkbox
        disabled={!isComplete}
        checked={draft.approved}
        onChange={({ target }) => desk.approve(target.checked)}
      >
        已核对标题、正文和素材
      </Checkbox>
      <div className="min-w-40 flex-1">
        {isBusy && (
          <output>
            <span className={classes('flex items-center gap-2 text-text-secondary', notAtOnce)}>
              <Spinner className="size-4" />
              正在处理…
            </span>
          </output>
        )}
        <NoticeText notice={notice} />
        <p id={stepId} hidden={isBusy || notice !== undefined} className="text-text-tertiary">
          {step}
        </p>
      </div>
      <div className="ml-auto flex items-center gap-2">
        <Button
          variant={sends ? 'outline' : 'default'}
          size="sm"
          disabled={!isComplete || !draft.approved}
          aria-describedby={sends ? undefined : stepId}
          onClick={() => void desk.exportArchive()}
        >
          <PackageOpen aria-hidden />
          导出素材包
        </Button>
        {sends && (
          <>
            <CoverPicture address={account.coverPicture} className="h-8" />
            <Button
              size="sm"
              disabled={step !== ''}
              aria-describedby={stepId}
              onClick={() => void officialAccount.sendDraft()}
            >
              <SendHorizontal aria-hidden />
              发送到公众号草稿箱
            </Button>
          </>
        )}
      </div>
    </fieldset>
  );
}
