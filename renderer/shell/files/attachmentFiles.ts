import { desktopBridge } from '../../agent/bridge.ts';

/** Images and videos that one message of the chat composer may carry. */
export const maxComposerMediaFiles = 10;

const IMAGE_NAME = /\.(?:png|jpe?g|webp|gif|bmp|avif)$/i;
const VIDEO_NAME = /\.(?:mp4|webm|mov|m4v|mkv|avi|wmv|3gp|mpe?g|flv)$/i;
const OFFICE_NAME = /\.(?:docx|pptx|xlsx|pdf)$/i;
const TEXT_NAME =
  /\.(?:txt|md|markdown|csv|tsv|jsonl?|xml|ya?ml|log|srt|vtt|html?|css|jsx?|tsx?|vue|py|sql|java|go|rs|c|cpp|h)$/i;

export function isImageFile({ type, name }: File): boolean {
  if (type.startsWith('image/')) return true;
  return (type === '' || type === 'application/octet-stream') && IMAGE_NAME.test(name);
}

/** Windows and macOS take TypeScript for a video format whose files have the same ending. */
const isTypeScript = ({ name, size }: File) => /\.[cm]?ts$/i.test(name) && size < 1024 * 1024;

export const isVideoFile = (file: File): boolean =>
  VIDEO_NAME.test(file.name) || (/^video\//i.test(file.type) && !isTypeScript(file));

/** Files whose text is not simply their bytes. */
export const isOfficeDocument = (name: string): boolean => OFFICE_NAME.test(name);

/** Whether the file's text can go into a message. */
export const isExtractableDocument = (name: string): boolean =>
  isOfficeDocument(name) || TEXT_NAME.test(name);

const knownPaths = new WeakMap<File, string>();

/** A file that the core has read for the window; `path` is where it lies. */
export function fileWithPath(
  bytes: Uint8Array<ArrayBuffer>,
  name: string,
  type: string,
  path: string,
): File {
  const file = new File([bytes], name, { type });
  knownPaths.set(file, path);
  return file;
}

export const pathOfFile = (file: File): string | undefined => knownPaths.get(file);

/** Paths of files from before a reload, too: the system knows only the file that was picked. */
const localPaths = new WeakMap<File, string>();

export function noteLocalPath(file: File, path: string): void {
  localPaths.set(file, path);
}

const MOST_PATHS_AT_ONCE = 200;

/** Asks together for what `localPathOf` would ask for file by file; the page can draw meanwhile. */
export async function findLocalPaths(files: readonly File[]): Promise<void> {
  const unknown = files.filter((file) => !localPaths.has(file));
  for (let start = 0; start < unknown.length; start += MOST_PATHS_AT_ONCE) {
    if (start > 0) await new Promise((resolve) => setTimeout(resolve));
    const some = unknown.slice(start, start + MOST_PATHS_AT_ONCE);
    const paths = desktopBridge.getPathsForFiles(some);
    for (const [index, file] of some.entries()) localPaths.set(file, paths[index] ?? '');
  }
}

/** Where the agent finds the file; empty for one that lies nowhere, such as a pasted picture. */
export function localPathOf(file: File): string {
  const path = pathOfFile(file) ?? localPaths.get(file) ?? desktopBridge.getPathForFile(file);
  localPaths.set(file, path);
  return path;
}

export function filesFromDataTransfer({ files, items }: DataTransfer): File[] {
  if (files.length > 0) return Array.from(files);
  return Array.from(items).flatMap((item) => {
    const file = item.kind === 'file' ? item.getAsFile() : null;
    return file ? [file] : [];
  });
}

/** Spreadsheets also put a picture of the copied cells on the clipboard: the text is meant then. */
export function filesFromClipboard(clipboard: DataTransfer): File[] {
  const files = filesFromDataTransfer(clipboard);
  const [first, ...others] = files;
  const isPictureOfText =
    first !== undefined &&
    others.length === 0 &&
    isImageFile(first) &&
    !localPathOf(first) &&
    clipboard.getData('text/plain').trim() !== '';
  return isPictureOfText ? [] : files;
}
