/*
 * Shows the connection of a self-built app and switches between two views: verify and remove when
 * it works, or a credentials form when it does not. State, busy flag and messages come from
 * `useChannelConnection`, and each button or submit goes through its `change` with the name of an
 * operation. The component itself holds no copy of the credentials or the connection.
 */
import { Button } from '../../../shell/ui/Button.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { BusySpinner } from '../../../shell/ui/Spinner.tsx';
import { useFocusKept } from '../../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { NoticeText } from '../../NoticeText.tsx';
import { type CredentialField, CredentialsForm } from '../CredentialsForm.tsx';
import { useChannelConnection } from './channelConnection.ts';

/**
 * These names become the keys of the object that is passed unchanged to `change('wecomConnect',
 * values)`, so renaming one changes the request.
 */
const fields: readonly CredentialField<'corpId' | 'agentId' | 'secret'>[] = [
  { name: 'corpId', label: '企业 ID', maxLength: 18 },
  { name: 'agentId', label: 'AgentId', maxLength: 10, kind: 'digits' },
  { name: 'secret', label: '应用 Secret', maxLength: 128, kind: 'secret' },
];

/** Connects the app that the company has built for itself. */
export function WeComAppForm({ request }: { request: WorkbenchRequester }) {
  const { connection, busy, readError, notice, change } = useChannelConnection(request);
  const part = useFocusKept<HTMLDivElement>(busy);
  const isExpired = connection?.state === 'expired';
  // An expired connection counts as not connected even if `configured` is true, so the user gets
  // the form together with the expiry message. An undefined connection leads to the form as well.
  const isConnected = connection?.configured === true && !isExpired;
  // The clearing button inside the form appears only when reading failed and no connection is
  // known. At the bottom a notice takes precedence over `readError`, so the two are not shown
  // together.
  return (
    <div
      ref={part}
      tabIndex={-1}
      className="grid content-start gap-3 outline-none focus-visible:shadow-none"
    >
      <h4 className="font-semibold">自建应用</h4>
      {isExpired && <ErrorLine text="本机授权已失效，请重新填写凭据。" />}
      {isConnected ? (
        <>
          <p className="wrap-anywhere">本机已连接自建应用「{connection.name}」。</p>
          <div className="flex flex-wrap gap-2">
            <Button
              variant="outline"
              size="sm"
              disabled={busy}
              onClick={() => void change('wecomVerify')}
            >
              重新验证
            </Button>
            <Button
              variant="ghost"
              size="sm"
              disabled={busy}
              onClick={() => void change('wecomDisconnect')}
            >
              移除本机连接
            </Button>
            <BusySpinner busy={busy} />
          </div>
        </>
      ) : (
        <>
          <p className="text-pretty text-text-secondary">
            连接本企业自建应用。凭据可在企业微信管理后台取得，接口验证可能需要配置可信 IP。
          </p>
          <CredentialsForm
            fields={fields}
            busy={busy}
            submitLabel="验证并连接企业微信"
            onSubmit={(values) => void change('wecomConnect', values)}
          >
            {readError && !connection && (
              <Button
                variant="outline"
                size="sm"
                disabled={busy}
                onClick={() => void change('wecomDisconnect')}
              >
                清除本机连接
              </Button>
            )}
          </CredentialsForm>
        </>
      )}
      <NoticeText notice={notice} />
      {!notice && <ErrorLine text={readError} />}
    </div>
  );
}
