import { isMediaName, mimeTypeForName } from '../../shared/mediaTypes.ts';

export const mimeTypeForPath = mimeTypeForName;
export const isMediaPath = isMediaName;

const OUTPUT_FILE =
  /\.(?:md|markdown|txt|csv|tsv|json|html?|docx?|pptx?|xlsx?|pdf|png|jpe?g|webp)$/i;
const DRIVE = /^[a-z]:\//i;
const ABSOLUTE = /^(?:[\\/]|[a-z]:)/i;

/** A file as the core's file access addresses it. */
export interface PathUnderRoot {
  /** The folders between the root and the file. */
  readonly parts: string[];
  readonly name: string;
}

/** The last part of a path, or all of it when it ends in a separator. */
export function baseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1) || path;
}

/** The ending of a name, in lower case; a name without a dot counts as a whole. */
export function fileExtension(name: string): string {
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase();
}

/** Nothing for a path outside the root. A relative path starts at the root. */
export function splitUnderRoot(root: string, path: string): PathUnderRoot | undefined {
  const folder = root.replaceAll('\\', '/').replace(/\/+$/, '');
  const file = path.replaceAll('\\', '/');
  if (!root || file.endsWith('/')) return undefined;
  let relative = file;
  if (ABSOLUTE.test(file)) {
    const start = `${folder}/`;
    // Windows tells no difference between upper and lower case.
    const hasDrive = DRIVE.test(start);
    const isInside = hasDrive
      ? file.toLowerCase().startsWith(start.toLowerCase())
      : file.startsWith(start);
    if (!isInside) return undefined;
    relative = file.slice(start.length);
  }
  const parts = relative.split('/').filter((part) => part && part !== '.');
  const name = parts.pop();
  return name === undefined || name === '..' || parts.includes('..') ? undefined : { parts, name };
}

/** A relative path starts at the root. */
export function wholePath(root: string, path: string): string {
  return !root || ABSOLUTE.test(path) ? path : `${root}/${path}`;
}

/** A key that is the same for two ways of writing the path of one file. */
export function pathKey(root: string, path: string): string {
  const inside = splitUnderRoot(root, path);
  const key = inside ? [...inside.parts, inside.name].join('/') : path;
  return /^[a-z]:/i.test(root || path) ? key.toLowerCase() : key;
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Such a path is "guide.md#part", or "#part" within a text. "C#.md" is a name. */
function leadsIntoDocument(path: string): boolean {
  const mark = path.indexOf('#', path.lastIndexOf('/') + 1);
  return mark === 0 || (mark > 0 && OUTPUT_FILE.test(path.slice(0, mark)));
}

/** The plain path of a file that an answer names, or nothing when it cannot be an output file. */
export function sanitizeOutputPath(text: string): string {
  const target = text
    .trim()
    .replace(/^</, '')
    .replace(/>$/, '')
    .replace(/^(?:sandbox:|file:\/\/(?=\/))/i, '');
  const path = decode(target)
    .replaceAll('\\', '/')
    .replace(/^\/(?=[a-z]:\/)/i, '')
    .replace(/^\.\//, '');
  const isRefused =
    path.startsWith('//') ||
    leadsIntoDocument(path) ||
    !(OUTPUT_FILE.test(path) || mimeTypeForPath(path)) ||
    // oxlint-disable-next-line no-control-regex -- a path must not hold them
    /[:?<>|"*\u0000-\u001f]/.test(path.replace(DRIVE, '')) ||
    path.split('/').includes('..');
  return isRefused ? '' : path;
}

/** A link that may be opened: without a name or password in it. */
export function safeHttpUrl(text: string): string {
  if (!/^https?:\/\//i.test(text) || !URL.canParse(text)) return '';
  const { host, username, password, href } = new URL(text);
  return host && !username && !password ? href : '';
}

export function isMissingFileError(error: unknown): boolean {
  return /\b(?:ENOENT|ENOTDIR)\b/.test(String(error));
}
