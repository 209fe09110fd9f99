/*
 * Wraps the shared credentials form for an AppID and AppSecret and hands both to `onConnect` as
 * positional arguments. The removal button is passed as a child and exists only when the parent
 * supplies `onDisconnect`.
 */
import { Button } from '../../../shell/ui/Button.tsx';
import { type CredentialField, CredentialsForm } from '../CredentialsForm.tsx';

interface WeChatCredentialsFormProps {
  busy: boolean;
  onConnect: (appId: string, secret: string) => void;
  /** Without it nothing can be removed here. */
  onDisconnect?: () => void;
}

/**
 * The names here are the keys that `onSubmit` destructures, so change both together.
 */
const fields: readonly CredentialField<'appId' | 'secret'>[] = [
  { name: 'appId', label: 'AppID', maxLength: 40 },
  { name: 'secret', label: 'AppSecret', maxLength: 64, kind: 'secret' },
];

export function WeChatCredentialsForm({
  busy,
  onConnect,
  onDisconnect,
}: WeChatCredentialsFormProps) {
  return (
    <CredentialsForm
      fields={fields}
      busy={busy}
      submitLabel="验证并连接"
      onSubmit={({ appId, secret }) => onConnect(appId, secret)}
    >
      {onDisconnect && (
        <Button size="sm" variant="outline" disabled={busy} onClick={onDisconnect}>
          移除本机授权
        </Button>
      )}
    </CredentialsForm>
  );
}
