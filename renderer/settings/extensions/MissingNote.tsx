/*
 * Shows a short note that an extension cannot be used yet, worded by its name and the platform.
 */
import { CircleDashed } from 'lucide-react';
import { getPlatform } from '../../shell/config/builtinExtensions.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';

const messages = defineMessages({
  missing: {
    id: 'extensionItem.missing',
    defaultMessage: 'Not installed; chats cannot use it yet',
  },
  onlyWindows: {
    id: 'extensionItem.onlyWindows',
    defaultMessage: 'Works on Windows only',
  },
});

/** Stands beside an extension of the application that the agent cannot run here. */
export function MissingNote({ name }: { name?: string }) {
  const { formatMessage } = useIntl();
  // Without a name the general text is used. 'orvane-desktop' on macOS gives the Windows text,
  // while on Windows itself it counts as not installed.
  const isForWindows = name === 'orvane-desktop' && getPlatform() !== 'win32';
  return (
    <p className="mt-auto flex items-center gap-1 text-xs text-text-tertiary">
      <CircleDashed aria-hidden className="size-3 shrink-0 text-text-warning" />
      {formatMessage(isForWindows ? messages.onlyWindows : messages.missing)}
    </p>
  );
}
