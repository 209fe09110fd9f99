/*
 * Presents the conversation archive as one panel: status, actions, credentials form,
 * synchronisation details and search. The archive object created on mount holds status, message,
 * search results and the action runner; the panel subscribes to these and passes user actions to
 * its methods. One busy flag from the runner disables the controls of all parts, so a second
 * action is not started from here during the first. The search text lives in the panel because
 * both synchronising and searching use it.
 */
import { useEffect, useState } from 'react';
import { useStore } from '../../../lib/store.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { Checkbox } from '../../../shell/ui/Checkbox.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { BusySpinner } from '../../../shell/ui/Spinner.tsx';
import { SuccessLine } from '../../../shell/ui/SuccessLine.tsx';
import { useFocusKept } from '../../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { type CredentialField, CredentialsForm } from '../CredentialsForm.tsx';
import {
  type ArchiveCredentials,
  createWeComArchive,
  type WeComArchive,
  type WeComArchiveMessage,
  type WeComArchiveStatus,
} from './weComArchive.ts';

/**
 * The fixed time zone shows the same clock time on every computer, whatever its own setting:
 * timestamp 0 appears as 08:00 on 1 January 1970.
 */
const moment = new Intl.DateTimeFormat('zh-CN', {
  dateStyle: 'medium',
  timeStyle: 'short',
  timeZone: 'Asia/Shanghai',
});

/**
 * A configured archive counts as connected even when `available` is false. The two other labels
 * separate a service that is ready to be configured from one that is not yet enabled.
 */
function badgeOf(status: WeComArchiveStatus | undefined) {
  if (status?.configured) return <Badge tone="success">已连接</Badge>;
  return <Badge>{status?.available ? '待配置' : '服务待启用'}</Badge>;
}

/** Connects the archive of the company's conversations, fills it and searches it. */
export function WeComArchivePanel({ request }: { request: WorkbenchRequester }) {
  // Created once per mount, so a later change of `request` does not reach the archive.
  const [archive] = useState(() => createWeComArchive(request));
  // `void` drops what `open` returns, because React accepts only a cleanup function or nothing
  // from an effect. The retry button calls `open` again when the first attempt left no status.
  useEffect(() => void archive.open(), [archive]);
  const status = useStore(archive.status);
  const message = useStore(archive.message);
  // The runner's notice is treated purely as an error here; success texts arrive through
  // `archive.message`.
  const error = useStore(archive.actions.notice)?.text ?? '';
  const isBusy = useStore(archive.actions.isBusy);
  const part = useFocusKept<HTMLElement>(isBusy);
  const [isFormOpen, setFormOpen] = useState(false);
  // Kept here rather than in the search part, since the synchronise button also sends the current
  // text.
  const [text, setText] = useState('');

  // The form closes only when `connect` resolves to a truthy value. After a refusal it stays
  // mounted, so the user can correct the entries and submit again.
  const connect = async (credentials: ArchiveCredentials) => {
    if (await archive.connect(credentials)) setFormOpen(false);
  };

  // Actions appear once a status is known and the service is available or already configured. If
  // the service becomes unavailable after configuration, synchronising is disabled but
  // disconnecting stays possible. The form needs `available` as well, so it remains hidden in that
  // case even when `isFormOpen` is true.
  return (
    <section
      ref={part}
      tabIndex={-1}
      aria-label="企业微信会话存档"
      aria-busy={isBusy}
      className="grid content-start gap-3 outline-none focus-visible:shadow-none"
    >
      <h3 className="flex items-center gap-2 text-md font-semibold">
        企业微信会话存档
        {status && badgeOf(status)}
        <BusySpinner busy={isBusy} />
      </h3>
      <div className="grid gap-1 text-pretty text-text-secondary">
        <p>仅同步企业已授权存档的消息。个人微信和电脑上的客户端操作仍需本机在线。</p>
        {status?.configured && status.available && (
          <p>
            {status.automatic
              ? '云端托管已开启，电脑关机后服务器仍可增量同步。'
              : '后台同步已暂停，可手动同步或开启云端增量同步。'}
          </p>
        )}
        {status?.available === false && <p>Orvane 服务端需要安装腾讯企业微信会话存档 SDK。</p>}
      </div>
      {status && (status.available || status.configured) && (
        <div className="flex flex-wrap gap-2">
          {status.configured && (
            <Button
              size="sm"
              disabled={isBusy || !status.available}
              onClick={() => void archive.sync(text)}
            >
              同步下一批
            </Button>
          )}
          <Button
            size="sm"
            variant="outline"
            aria-expanded={isFormOpen}
            disabled={isBusy}
            onClick={() => setFormOpen(!isFormOpen)}
          >
            {status.configured ? '更新连接与私钥' : '配置存档连接'}
          </Button>
          {status.configured && (
            <Button
              size="sm"
              variant="ghost"
              disabled={isBusy}
              onClick={() => void archive.disconnect()}
            >
              断开存档连接
            </Button>
          )}
        </div>
      )}
      {isFormOpen && status?.available && (
        <ArchiveForm
          corp={status.corp}
          busy={isBusy}
          connect={(credentials) => void connect(credentials)}
          close={() => setFormOpen(false)}
        />
      )}
      <output className="empty:hidden">
        <SuccessLine text={message} />
      </output>
      <ErrorLine text={error} />
      {!status && error && !isBusy && (
        <Button
          size="sm"
          variant="outline"
          className="justify-self-start"
          onClick={() => void archive.open()}
        >
          重试
        </Button>
      )}
      {status?.configured && (
        <>
          <ArchiveDetails archive={archive} status={status} busy={isBusy} />
          <ArchiveSearch archive={archive} busy={isBusy} text={text} setText={setText} />
        </>
      )}
    </section>
  );
}

interface ArchiveFormProps {
  /**
   * Prefills the company ID, so an update of the keys does not require typing it again.
   */
  corp: string;
  busy: boolean;
  connect: (credentials: ArchiveCredentials) => void;
  close: () => void;
}

/**
 * The fields are built inside the component because the first one depends on `corp`. Typing the
 * names as `keyof ArchiveCredentials` lets the submitted values go to `connect` without
 * conversion, and a misspelt name fails type checking.
 */
function ArchiveForm({ corp, busy, connect, close }: ArchiveFormProps) {
  const fields: readonly CredentialField<keyof ArchiveCredentials>[] = [
    { name: 'corp', label: '企业 ID', maxLength: 18, initialValue: corp },
    { name: 'version', label: '公钥版本', maxLength: 10, kind: 'number from 1' },
    { name: 'secret', label: '会话存档 Secret', maxLength: 128, kind: 'secret' },
    {
      name: 'privateKey',
      label: '对应的 RSA 私钥（PEM）',
      maxLength: 8_192,
      kind: 'secret lines',
    },
  ];
  return (
    <section aria-label="会话存档凭据" className="grid gap-3 rounded-lg border px-4 py-3">
      <h4 className="font-semibold">会话存档凭据</h4>
      <p className="text-pretty text-text-secondary">
        在企业微信管理后台进入「管理工具 → 会话内容存档」，取得存档 Secret
        和公钥版本。私钥使用企业为该版本保管的 PEM 文件内容。
      </p>
      <CredentialsForm
        fields={fields}
        busy={busy}
        submitLabel="验证并保存存档连接"
        onSubmit={connect}
      >
        <Button variant="outline" size="sm" disabled={busy} onClick={close}>
          取消
        </Button>
      </CredentialsForm>
    </section>
  );
}

interface ArchiveDetailsProps {
  archive: WeComArchive;
  status: WeComArchiveStatus;
  busy: boolean;
}

/**
 * Shows settings and progress from `status` without a state of its own. The checkbox is controlled
 * by `automatic`, so it changes lastingly only when the archive's status does, not merely because
 * it was clicked.
 */
function ArchiveDetails({ archive, status, busy }: ArchiveDetailsProps) {
  const { corp, versions, automatic, available, lastSync, syncStatus } = status;
  // `lastSync` is in seconds while the formatter expects milliseconds: 1_700_000_000 becomes
  // 1_700_000_000_000 and shows 06:13 on 15 November 2023. A missing or zero value gives an empty
  // text, which the filter below removes along with its separator.
  const last = lastSync ? `最近同步 ${moment.format(lastSync * 1_000)}` : '';
  return (
    <div className="grid gap-1.5 border-t pt-3">
      <p className="wrap-anywhere text-text-secondary">
        企业 {corp} · 已配置公钥版本 {versions.join('、')}
      </p>
      <Checkbox
        checked={automatic}
        disabled={busy || !available}
        onChange={({ target }) => void archive.setAutomatic(target.checked)}
      >
        允许 Orvane 后台增量同步
      </Checkbox>
      <p className="text-text-secondary tabular-nums empty:hidden">
        {[last, syncStatus].filter(Boolean).join(' · ')}
      </p>
    </div>
  );
}

interface ArchiveSearchProps {
  archive: WeComArchive;
  busy: boolean;
  /**
   * Owned by the panel, so the typed text is there for `sync` too.
   */
  text: string;
  setText: (text: string) => void;
}

/**
 * Searches on submit, not on each keystroke. The button for older records calls `searchOlder`
 * without the text, so what was typed since the last search is not sent by this call.
 */
function ArchiveSearch({ archive, busy, text, setText }: ArchiveSearchProps) {
  // Undefined until there is a result, which shows neither a list nor the empty message.
  // `nextOffset` is compared with null because an offset of 0 would be falsy. An empty batch with
  // a next offset shows the empty message and the button together.
  const found = useStore(archive.found);
  return (
    <div className="grid gap-3 border-t pt-3">
      <Form className="flex gap-2" onSubmit={() => void archive.search(text)}>
        <Input
          aria-label="检索存档消息"
          placeholder="发送人或消息关键词"
          maxLength={120}
          className="h-8 max-w-80 text-sm"
          disabled={busy}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit" variant="outline" size="sm" disabled={busy}>
          检索
        </Button>
      </Form>
      {found?.items.length === 0 && (
        <p className="text-text-secondary">这批存档中没有匹配的消息。</p>
      )}
      {found && found.items.length > 0 && (
        <ul aria-label="存档消息" className="divide-y rounded-md border">
          {found.items.map((item) => (
            <ArchivedMessage key={item.id} message={item} />
          ))}
        </ul>
      )}
      {found && found.nextOffset !== null && (
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start"
          disabled={busy}
          onClick={() => void archive.searchOlder()}
        >
          查询更早的记录
        </Button>
      )}
    </div>
  );
}

/**
 * A null or empty sender falls back to a general name, and a message without text shows its kind
 * instead. `ts` goes to the formatter as it is, in milliseconds, unlike `lastSync` above.
 */
function ArchivedMessage({
  message: { sender, ts, text, kind },
}: {
  message: WeComArchiveMessage;
}) {
  return (
    <li className="px-3 py-2">
      <p className="flex items-baseline gap-3">
        <b className="min-w-0 flex-1 truncate" title={sender ?? undefined}>
          {sender || '企业微信'}
        </b>
        <span className="text-xs whitespace-nowrap text-text-tertiary tabular-nums">
          {moment.format(ts)}
        </span>
      </p>
      <p className="whitespace-pre-wrap wrap-anywhere">{text || `消息类型：${kind ?? ''}`}</p>
    </li>
  );
}
