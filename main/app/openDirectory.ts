import { lstat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { BrowserWindow, dialog } from 'electron';
import { rememberChosenFolder } from '../files/project/chosenFolders.ts';
import { workingDirectories } from '../files/workingDirectories.ts';
import { isFolder } from '../lib/fileIdentity.ts';
import { mainLog } from '../lib/log.ts';
import { openChatWindow } from './chatWindows.ts';
import { addRecentDirectory } from './recentDirectories.ts';

/** A link is not followed: whoever chose it has seen only where it stands. */
async function folderOf(path: string): Promise<string> {
  const status = await lstat(path).catch(() => undefined);
  return status?.isDirectory() ? path : dirname(path);
}

/** Lets the user pick a folder, or a file in it, and opens a chat there. */
export async function chooseDirectoryAndOpen(): Promise<void> {
  const window = BrowserWindow.getFocusedWindow();
  const current = window && workingDirectories.pathOfWindow(window.id);
  const { canceled, filePaths } = await dialog.showOpenDialog({
    properties: ['openFile', 'openDirectory', 'createDirectory'],
    defaultPath: current && (await isFolder(current)) ? current : homedir(),
  });
  const [chosen] = filePaths;
  if (canceled || !chosen) return;
  const dir = await folderOf(chosen);
  if (dir !== chosen) mainLog.info('Not a plain folder was chosen; its parent is opened instead.');
  void rememberChosenFolder(dir);
  await addRecentDirectory(dir);
  await openChatWindow({ dir });
}
