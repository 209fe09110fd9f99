import { defineMessages, formatText } from '../i18n.ts';

const messages = defineMessages({
  failed: { id: 'sessionStart.failed', defaultMessage: "Couldn't start chat" },
});

export const startFailureTitle = (): string => formatText(messages.failed);
