/*
 * Takes a key for an operation and stores it as a secret, or removes the stored one. The form
 * learns from `isSet` only whether a key exists and does not show it. Saving and removing share
 * `store`, where an empty text stands for removal.
 */
import { useId, useState } from 'react';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { useSecret } from '../agentConfig/useAgentConfig.tsx';
import { settingsAgentLoopMessages as texts } from './agentLoopMessages.ts';

export function ApiKeyField({ secretKey, disabled }: { secretKey: string; disabled: boolean }) {
  const { formatMessage } = useIntl();
  const id = useId();
  const secret = useSecret(secretKey);
  const [typed, setTyped] = useState('');
  const store = async (key: string) => {
    // After a failure the typed text stays for another try.
    if (await secret.store(key)) setTyped('');
  };
  return (
    <form
      className="flex min-w-0 items-center gap-2 pb-1"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page. Enter does
        // nothing while the submit button is disabled, so blank text cannot end up here as a
        // removal.
        event.preventDefault();
        void store(typed.trim());
      }}
    >
      <label htmlFor={id} className="shrink-0">
        {formatMessage(texts.apiKey)}
      </label>
      {secret.isSet && <Badge tone="success">{formatMessage(texts.apiKeyConfigured)}</Badge>}
      <Input
        id={id}
        type="password"
        autoComplete="off"
        className="h-8 flex-1 text-sm"
        placeholder={formatMessage(texts.apiKeyPlaceholder)}
        disabled={disabled}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
      />
      <Button type="submit" size="sm" variant="outline" disabled={disabled || !typed.trim()}>
        {formatMessage(texts.saveKey)}
      </Button>
      {secret.isSet && (
        <Button size="sm" variant="ghost" disabled={disabled} onClick={() => void store('')}>
          {formatMessage(texts.removeKey)}
        </Button>
      )}
    </form>
  );
}
