import { defineMessages, formatText, type MessageDescriptor } from '../i18n.ts';

const messages = defineMessages({
  missing: { id: 'systemErrors.missing', defaultMessage: 'Not found: {name}' },
  denied: { id: 'systemErrors.denied', defaultMessage: 'No access to {name}' },
  exists: { id: 'systemErrors.exists', defaultMessage: 'Already exists: {name}' },
  full: { id: 'systemErrors.full', defaultMessage: 'No space left on the disk' },
  unreachable: { id: 'systemErrors.unreachable', defaultMessage: 'Cannot reach {name}' },
  noCommand: { id: 'systemErrors.noCommand', defaultMessage: 'Command not found: {name}' },
});

const fileErrors: Readonly<Record<string, MessageDescriptor>> = {
  ENOENT: messages.missing,
  ENOTDIR: messages.missing,
  EACCES: messages.denied,
  EPERM: messages.denied,
  EBUSY: messages.denied,
  EROFS: messages.denied,
  EEXIST: messages.exists,
  ENOSPC: messages.full,
  EDQUOT: messages.full,
};

/** Finds errors such as "ENOENT: no such file or directory, open '/a/b'". */
const fileError = /\b(E[A-Z]+): [a-z][a-z -]*, \w+(?: '([^']*)')?(?: -> '[^']*')?/g;
const spawnError = /\bspawn (\S+) ENOENT\b/g;
const networkError =
  /\b(?:connect|getaddrinfo) (?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH) ([\w.:[\]-]+)/g;
/** What the bridge puts before an error of the core. */
const bridgePrefix = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** Puts what a system says in its own terms into words; any other text stays. */
export function explainSystemErrors(text: string): string {
  return text
    .replace(bridgePrefix, '')
    .replace(fileError, (whole, code: string, name = '') => {
      const message = Object.hasOwn(fileErrors, code) && fileErrors[code];
      return message ? formatText(message, { name }).trim() : whole;
    })
    .replace(spawnError, (_, name: string) => formatText(messages.noCommand, { name }))
    .replace(networkError, (_, name: string) => formatText(messages.unreachable, { name }));
}
