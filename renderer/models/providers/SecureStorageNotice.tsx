/*
 * Shows a line with a lock that says where keys are kept, as readSecretsPlace reports it, unless
 * the caller gives a message of its own.
 */
import { Lock } from 'lucide-react';
import { readSecretsPlace } from '../../agent/providers/providers.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';

const messages = defineMessages({
  defaultMessage: {
    id: 'secureStorageNotice.defaultMessage',
    defaultMessage: 'Keys are stored securely in the keychain',
  },
  file: {
    id: 'secureStorageNotice.file',
    defaultMessage: 'Keys stay on this computer, in a file that only your account can read',
  },
});

/** Tells what becomes of a typed key. */
export function SecureStorageNotice({
  className,
  message,
}: {
  className?: string;
  /**
   * Shown even while the place is still being read; an empty string counts as a message too.
   */
  message?: string;
}) {
  const { formatMessage } = useIntl();
  const { value: place, hasFailed } = useLoaded(null, readSecretsPlace);
  // Only 'keychain' gives the keychain text; other outcomes give the file text. Until the read
  // ends, a no-break space keeps the line's height.
  const text = formatMessage(place === 'keychain' ? messages.defaultMessage : messages.file);
  return (
    <p className={classes('flex items-start gap-1.5 text-xs text-text-tertiary', className)}>
      <Lock className="mt-0.5 size-3.5 shrink-0" strokeWidth={2} aria-hidden />
      {message ?? (place || hasFailed ? text : '\u00a0')}
    </p>
  );
}
