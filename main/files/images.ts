/*
 * Saves images from data URLs to disk and shows files in the system's file manager. A data URL is
 * first matched against a pattern, then decoded, then its bytes are compared with the kind it
 * claims, and only after that is the user asked for a place. The functions that show a file take
 * unknown input, so they check the path and look for a regular file there before they call the
 * shell.
 */
import { stat, writeFile } from 'node:fs/promises';
import { extname, isAbsolute, join, normalize } from 'node:path';
import { app, dialog, shell, type BrowserWindow } from 'electron';
import type { SaveDialogResult } from '../../shared/files.ts';

/**
 * Base64 takes 4 characters for 3 bytes, so 30,000,000 bytes make 40,000,000 characters; as the
 * prefix counts too, this limit is reached first.
 */
const MAX_TEXT_LENGTH = 40_000_000;
const MAX_BYTES = 30_000_000;
const dataUrlPattern = /^data:image\/(png|jpeg|webp);base64,([A-Za-z0-9+/]*={0,2})$/;

/**
 * A buffer shorter than the start gives a shorter slice, which is unequal.
 */
const startsWith = (bytes: Buffer, ...start: number[]) =>
  bytes.subarray(0, start.length).equals(Buffer.from(start));

/** What each kind of image is called on disk, and how its content is recognised. */
const imageKinds = {
  png: {
    extension: 'png',
    isValid: (bytes: Buffer) => startsWith(bytes, 137, 80, 78, 71, 13, 10, 26, 10),
  },
  jpeg: {
    extension: 'jpg',
    // The end is compared too, so a JPEG that was cut short is refused.
    isValid: (bytes: Buffer) =>
      startsWith(bytes, 255, 216) && bytes.subarray(-2).equals(Buffer.from([255, 217])),
  },
  webp: {
    extension: 'webp',
    isValid: (bytes: Buffer) =>
      bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WEBP',
  },
};

/**
 * Looks at length and form alone; `decodeImageDataUrl` also compares the bytes and can still
 * refuse the text.
 */
export function isSavableImage(text: string): boolean {
  return text.length <= MAX_TEXT_LENGTH && dataUrlPattern.test(text);
}

export function decodeImageDataUrl(text: unknown): { bytes: Buffer; extension: string } {
  const match =
    typeof text === 'string' && text.length <= MAX_TEXT_LENGTH ? dataUrlPattern.exec(text) : null;
  const kind = match?.[1];
  if (kind !== 'png' && kind !== 'jpeg' && kind !== 'webp') {
    throw new Error('图片格式或大小不受支持');
  }
  const bytes = Buffer.from(match?.[2] ?? '', 'base64');
  if (bytes.length === 0 || bytes.length > MAX_BYTES) throw new Error('图片大小不受支持');
  const { extension, isValid } = imageKinds[kind];
  if (!isValid(bytes)) throw new Error('图片数据无效');
  return { bytes, extension };
}

/** Lets the user save an image of a page; the file keeps the image's own format. */
export async function saveImageDataUrl(
  dataUrl: unknown,
  window: BrowserWindow,
): Promise<SaveDialogResult> {
  const { bytes, extension } = decodeImageDataUrl(dataUrl);
  const { canceled, filePath } = await dialog.showSaveDialog(window, {
    title: '保存图片',
    defaultPath: join(app.getPath('downloads'), `Orvane 图片.${extension}`),
    filters: [{ name: `${extension.toUpperCase()} 图片`, extensions: [extension] }],
  });
  if (canceled || !filePath) return { canceled: true };
  const chosen = extname(filePath).toLowerCase();
  // The user may type another ending, or none; apart from `.jpeg` for a JPEG, that would not name
  // the format of the bytes.
  if (chosen !== `.${extension}` && !(extension === 'jpg' && chosen === '.jpeg')) {
    throw new Error(`请使用 .${extension} 格式保存图片`);
  }
  await writeFile(filePath, bytes);
  return { canceled: false, filePath };
}

const isRegularFile = (path: string) =>
  stat(path).then(
    (status) => status.isFile(),
    () => false,
  );

export async function showImageInFolder(path: unknown): Promise<void> {
  if (typeof path !== 'string' || !isAbsolute(path) || !/\.(png|jpe?g|webp)$/i.test(path)) {
    throw new Error('图片路径无效');
  }
  if (!(await isRegularFile(path))) throw new Error('图片文件不存在');
  // Windows shows nothing for a path with "/".
  shell.showItemInFolder(normalize(path));
}

/** A file the user picked or dropped; one on another computer is refused. */
export async function revealPickedFile(path: unknown): Promise<void> {
  // Two leading slashes of either kind begin a network path on Windows.
  const isLocal = typeof path === 'string' && isAbsolute(path) && !/^[\\/]{2}/.test(path);
  if (!isLocal || !(await isRegularFile(path))) throw new Error('无法定位文件');
  shell.showItemInFolder(path);
}
