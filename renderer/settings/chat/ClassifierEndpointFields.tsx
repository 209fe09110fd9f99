/*
 * Shows an endpoint address and an API token field for one of two classifiers and saves each when
 * it loses focus. The address belongs to the ordinary config and is checked before it is saved;
 * the token goes through useSecret, and a stored one is not put into the field. Typed text is held
 * by useEdited until a commit passes it to showWhile together with the running save.
 */
import { useState } from 'react';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { agentConfigMessages } from '../agentConfig/agentConfigMessages.ts';
import { useSaveConfig, useSecret } from '../agentConfig/useAgentConfig.tsx';
import { useEdited } from '../agentConfig/useEdited.ts';
import { isWebAddress } from '../extensions/form/formChecks.ts';
import { securityMessages as texts } from './securityMessages.ts';

/**
 * Pairs the config keys with the wording for each classifier. Values are saved and looked up under
 * these keys, so renaming one would leave a value stored under the old name unread.
 */
const classifiers = {
  command: {
    endpoint: {
      key: 'SECURITY_COMMAND_CLASSIFIER_ENDPOINT',
      hint: texts.commandEndpointDescription,
      placeholder: 'https://example.com/classify',
    },
    token: {
      key: 'SECURITY_COMMAND_CLASSIFIER_TOKEN',
      hint: texts.apiTokenDescription,
      placeholder: 'token...',
    },
  },
  prompt: {
    endpoint: {
      key: 'SECURITY_PROMPT_CLASSIFIER_ENDPOINT',
      hint: texts.mlEndpointDescription,
      placeholder: 'https://router.huggingface.co/hf-inference/models/<owner>/<model>',
    },
    token: {
      key: 'SECURITY_PROMPT_CLASSIFIER_TOKEN',
      hint: texts.mlTokenDescription,
      placeholder: 'hf_...',
    },
  },
};

/** Where a classifier is asked, and with which token. Each field is stored when it is left. */
export function ClassifierEndpointFields({ classifier }: { classifier: keyof typeof classifiers }) {
  const { formatMessage } = useIntl();
  const { endpoint, token } = classifiers[classifier];
  const save = useSaveConfig();
  const secret = useSecret(token.key);
  const stored = useConfig().config[endpoint.key];
  const address = useEdited(typeof stored === 'string' ? stored : '');
  // Starts empty even when a token is stored; the dots in the placeholder are what shows that one
  // is set.
  const typedToken = useEdited('');
  const [isRefused, setRefused] = useState(false);

  function commitAddress(): void {
    // Leaving an untouched field saves nothing.
    if (!address.isEdited) return;
    const text = address.value.trim();
    // An empty address skips the check, so the endpoint can be cleared: '  ' trims to '' and is
    // saved. Text that isWebAddress rejects stays in the field with an error and is not saved.
    if (text && !isWebAddress(text)) setRefused(true);
    else address.showWhile(text, save(endpoint.key, text));
  }

  function commitToken(): void {
    const { isEdited, value, showWhile } = typedToken;
    if (isEdited) showWhile(value, secret.store(value.trim()));
  }

  return (
    <div className="grid gap-3 pb-1">
      <Field
        label={formatMessage(texts.classificationEndpoint)}
        hint={formatMessage(endpoint.hint)}
        error={isRefused ? formatMessage(agentConfigMessages.invalidAddress) : undefined}
      >
        <Input
          type="url"
          spellCheck={false}
          placeholder={endpoint.placeholder}
          value={address.value}
          onChange={({ target }) => {
            address.edit(target.value);
            // The error goes at the next change and can return only when the field is left again.
            setRefused(false);
          }}
          onBlur={commitAddress}
        />
      </Field>
      <Field label={formatMessage(texts.apiTokenOptional)} hint={formatMessage(token.hint)}>
        <Input
          type="password"
          autoComplete="off"
          placeholder={secret.isSet ? '••••••••' : token.placeholder}
          value={typedToken.value}
          onChange={({ target }) => typedToken.edit(target.value)}
          onBlur={commitToken}
        />
      </Field>
    </div>
  );
}
