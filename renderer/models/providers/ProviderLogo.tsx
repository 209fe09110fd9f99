import { defineMessages, useIntl } from '../../shell/i18n.ts';

const messages = defineMessages({
  alt: { id: 'providerLogo.alt', defaultMessage: '{providerName} logo' },
});

/** The provider's first letter on a badge; makers' own marks are not ours to ship. */
export function ProviderLogo({ providerName }: { providerName: string }) {
  const { formatMessage } = useIntl();
  return (
    <span
      title={formatMessage(messages.alt, { providerName })}
      className="grid size-12 shrink-0 place-items-center rounded-full bg-black text-lg font-semibold text-white uppercase"
    >
      <span aria-hidden>{providerName.slice(0, 1)}</span>
    </span>
  );
}
