/*
 * Connects a WeChat official account and gathers what publishing through it needs. The account's
 * state says whether it is still being read, which of two authorizations is in use, by hand or by
 * scan, and which cover is set. Together with the WeChat draft it yields the chosen account and
 * the draft already staged there. Without an account the credentials form shows; with one, the
 * cover fields and the publishing panel take its place.
 */
import { ImageUp } from 'lucide-react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { FileButton } from '../../shell/ui/FileButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { WeChatCredentialsForm } from '../connectors/scan/WeChatCredentialsForm.tsx';
import { CoverPicture } from './CoverPicture.tsx';
import {
  accountKey,
  chosenAccount,
  type OfficialAccountState,
  stagedDraft,
} from './officialAccount.ts';
import type { PublishingDesk } from './publishingDesk.ts';
import { WeChatPublishingPanel } from './WeChatPublishingPanel.tsx';

/** Puts the draft into the account's drafts, and from there to its readers. */
export function OfficialAccountSection({ desk }: { desk: PublishingDesk }) {
  const { officialAccount, actions } = desk;
  const state = useStore(officialAccount.state);
  // Takes the WeChat draft whatever channel is open, since the page keeps this section mounted and
  // merely hides it.
  const draft = useStore(desk.state, ({ drafts }) => drafts.wechat);
  const account = chosenAccount(state);
  // Depends on the text as well as the account: once the draft differs from what was sent, nothing
  // counts as staged.
  const staged = stagedDraft(state, draft);
  // During reading the content is hidden rather than left out, so its components stay mounted and
  // keep their state. The panel's key joins the account and the staged draft's id, so a change of
  // either mounts a new panel without the old one's state.
  return (
    <section aria-label="公众号官方发布" className="mt-5 grid gap-3 border-t pt-4">
      <header className="flex items-baseline gap-3">
        <h4 className="font-semibold">公众号官方发布</h4>
        {!state.isReading && (
          <span className="min-w-0 truncate text-text-secondary">{describeAccount(state)}</span>
        )}
      </header>
      {state.isReading && (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner className="size-4" />
          正在读取授权状态…
        </output>
      )}
      <div hidden={state.isReading}>
        <div className="grid grid-cols-1 items-start gap-5 @3xl:grid-cols-2">
          <div className="grid grid-cols-1 justify-items-start gap-3">
            <AccountChoice desk={desk} />
            <p className="text-pretty text-text-secondary">
              创建草稿时提交标题、正文和永久封面素材 ID。扫码授权可在「应用 → 连接器 →
              微信公众号」完成。
            </p>
            {account && <Cover desk={desk} />}
            {account && !account.authorization && (
              <Button variant="outline" size="sm" onClick={() => void officialAccount.disconnect()}>
                移除本机授权
              </Button>
            )}
            {!account && <Connecting desk={desk} />}
          </div>
          {account && (
            <WeChatPublishingPanel
              key={`${accountKey(account)} ${staged?.id}`}
              ask={officialAccount.ask}
              actions={actions}
              staged={staged}
            />
          )}
        </div>
      </div>
    </section>
  );
}

/**
 * Call it only when `scan` is there, as the name goes straight into the text: 示例服务号 gives 扫码授权 ·
 * 示例服务号.
 */
const describeScan = ({ scan }: OfficialAccountState) => `扫码授权 · ${scan?.name}`;

function describeAccount(state: OfficialAccountState): string {
  // The order matters: a scanned account in use comes first, and an unknown manual state comes
  // before 未连接, so that it is not told as having no account.
  if (chosenAccount(state)?.authorization) return describeScan(state);
  if (state.isManualUnknown) return '授权状态暂不可用';
  return state.manual ? '本机已保存公众号授权' : '未连接';
}

/** Shown to whoever has connected an account in both ways. */
function AccountChoice({ desk: { officialAccount, actions } }: { desk: PublishingDesk }) {
  const state = useStore(officialAccount.state);
  const isBusy = useStore(actions.isBusy);
  if (!state.manual || !state.scan) return null;
  return (
    <Field label="公众号授权方式" className="w-full">
      <Select
        disabled={isBusy}
        value={state.prefersScan ? 'scan' : 'manual'}
        options={[
          { value: 'scan', label: describeScan(state) },
          { value: 'manual', label: '本机 AppID 授权' },
        ]}
        onValueChange={(chosen) => officialAccount.preferScan(chosen === 'scan')}
      />
    </Field>
  );
}

function Connecting({ desk: { officialAccount, actions } }: { desk: PublishingDesk }) {
  const { isManualUnknown } = useStore(officialAccount.state);
  const isBusy = useStore(actions.isBusy);
  const disconnect = () => void officialAccount.disconnect();
  // `onDisconnect` is passed only while the manual state is unknown; otherwise the prop is absent
  // altogether.
  return (
    <div className="w-full max-w-sm">
      <WeChatCredentialsForm
        busy={isBusy}
        onConnect={(appId, secret) => void officialAccount.connect(appId, secret)}
        {...(isManualUnknown && { onDisconnect: disconnect })}
      />
    </div>
  );
}

/**
 * The ID comes either from an upload, which fills the field, or from typing. The picture appears
 * only when its address is known, so an ID can stand here without one.
 */
function Cover({ desk: { officialAccount } }: { desk: PublishingDesk }) {
  const { cover, coverPicture } = useStore(officialAccount.state);
  return (
    <>
      <CoverPicture address={coverPicture} className="w-60" />
      <FileButton
        variant="outline"
        size="sm"
        accept="image/png,image/jpeg"
        chooserLabel="上传公众号封面"
        onChoose={(file) => void officialAccount.uploadCover(file)}
      >
        <ImageUp aria-hidden />
        上传公众号封面
      </FileButton>
      <Field label="永久封面素材 ID" className="w-full">
        <Input
          value={cover}
          spellCheck={false}
          onChange={({ target }) => officialAccount.setCover(target.value)}
        />
      </Field>
    </>
  );
}
