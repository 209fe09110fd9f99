/*
 * Saves a copy of a project file where a save dialog says. The address is resolved first to
 * suggest a name, then checked again on opening, because the file or the window's grant may change
 * while the dialog stands open. The content goes into a new file, which gets its download mark
 * once it is complete.
 */
import { open } from 'node:fs/promises';
import { extname, join, parse } from 'node:path';
import type { Readable } from 'node:stream';
import { app, dialog, type BrowserWindow } from 'electron';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import { copyDownloadMark } from '../../../agent-server/config/changeFile.ts';
import { openChecked, resolveFile, type FileAddress } from './projectFiles.ts';

export const hasSameExtension = (one: string, other: string): boolean =>
  extname(one).toLowerCase() === extname(other).toLowerCase();

/** Overwrites nothing, and leaves nothing behind when it breaks off. */
async function streamIntoNewFile(path: string, content: () => Readable): Promise<void> {
  // Stands outside the try: when the name is taken this fails, and the removal below must not
  // touch that existing file.
  const file = await open(path, 'wx');
  try {
    await file.writeFile(content()).finally(() => file.close());
  } catch (error) {
    await rm(path, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Copies a file to where the user says; false when they cancel. */
export async function copyProjectFile(
  window: BrowserWindow,
  address: FileAddress,
): Promise<boolean> {
  const { path } = await resolveFile(address);
  const { name, ext } = parse(path);
  const { canceled, filePath } = await dialog.showSaveDialog(window, {
    title: '下载副本',
    defaultPath: join(app.getPath('downloads'), `${name} 副本${ext}`),
  });
  if (canceled || !filePath) return false;
  // Case does not count: a.DOCX may be a copy of a.docx.
  if (!hasSameExtension(filePath, path)) throw new Error('请保留原文件扩展名');
  const { file } = await openChecked(address, 'copy');
  try {
    await streamIntoNewFile(filePath, () => file.createReadStream());
    await copyDownloadMark(path, filePath);
    return true;
  } finally {
    await file.close();
  }
}
