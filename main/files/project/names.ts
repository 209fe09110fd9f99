import { lookupByExtension } from '../../../shared/byExtension.ts';

export const MAX_NAME_LENGTH = 255;

// oxlint-disable-next-line no-control-regex -- a name must not hold them
const UNSAFE = /^\.|[. ]$|[\\/:*?<>|"\u0000-\u001f]|^(?:con|aux|prn|nul|com\d|lpt\d)(?:\.|$)/i;

/** One name, not hidden, that leads nowhere else on any system. */
export function isSafeFileName(name: unknown): name is string {
  return (
    typeof name === 'string' && name !== '' && name.length <= MAX_NAME_LENGTH && !UNSAFE.test(name)
  );
}

/** The type of the documents and images that a window may list. */
export const contentTypeForName = lookupByExtension({
  'text/markdown': 'md markdown',
  'text/plain': 'txt html htm',
  'text/tab-separated-values': 'tsv',
  'text/csv': 'csv',
  'application/json': 'json',
  'application/pdf': 'pdf',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'image/jpeg': 'jpg jpeg',
  'image/png': 'png',
  'image/webp': 'webp',
});
