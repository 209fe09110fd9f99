/*
 * Turns the configured providers into a searchable, clearable select, with one extra entry at the
 * end for a provider that is not set up yet. Choosing that entry calls onOther; every other change
 * goes to onChange as a provider name.
 */
import type { ProviderDetails } from '../../agent/providers/providers.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { StyledSelect } from '../StyledSelect.tsx';

const messages = defineMessages({
  providerPlaceholder: {
    id: 'switchModelModal.providerPlaceholder',
    defaultMessage: 'Provider, type to search',
  },
  useOtherProvider: {
    id: 'switchModelModal.useOtherProvider',
    defaultMessage: 'Use other provider',
  },
});

const OTHER_PROVIDER = 'configure_providers';

interface ProviderSelectProps {
  providers: readonly ProviderDetails[] | null | undefined;
  value: string;
  onChange: (provider: string) => void;
  /** The user wants a provider that is not set up yet. */
  onOther: () => void;
}

export function ProviderSelect({ providers, value, onChange, onOther }: ProviderSelectProps) {
  const { formatMessage } = useIntl();
  const placeholder = formatMessage(messages.providerPlaceholder);
  // Null or undefined providers give an empty menu, without even the extra entry.
  const options = (providers ?? []).map(({ name, metadata }) => ({
    value: name,
    label: metadata.display_name,
  }));
  // Kept apart from options, so the lookup of the current value considers real providers only.
  const other = { value: OTHER_PROVIDER, label: formatMessage(messages.useOtherProvider) };
  return (
    <StyledSelect
      aria-label={placeholder}
      placeholder={placeholder}
      isClearable
      options={providers ? [...options, other] : []}
      value={options.find((option) => option.value === value) ?? null}
      onChange={(option) => {
        // Clearing the select yields no option, which is reported as an empty string.
        if (option?.value === OTHER_PROVIDER) onOther();
        else onChange(option?.value ?? '');
      }}
    />
  );
}
