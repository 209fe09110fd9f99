import { CircleDashed } from 'lucide-react';
import { defineMessages, useIntl } from '../../shell/i18n.ts';

const messages = defineMessages({
  missing: {
    id: 'extensionItem.missing',
    defaultMessage: 'Not installed; chats cannot use it yet',
  },
});

/** Beside an extension of the application whose program the agent does not have. */
export function MissingNote() {
  const { formatMessage } = useIntl();
  return (
    <p className="mt-auto flex items-center gap-1 text-xs text-text-tertiary">
      <CircleDashed aria-hidden className="size-3 shrink-0 text-text-warning" />
      {formatMessage(messages.missing)}
    </p>
  );
}
