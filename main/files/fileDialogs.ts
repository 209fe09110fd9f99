import { readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { dialog, type BrowserWindow, type OpenDialogOptions } from 'electron';
import type {
  FileReadResult,
  FolderDialogResult,
  ImportedFile,
  SaveDialogOptions,
  SaveDialogResult,
} from '../../shared/files.ts';
import { agentRootFolder } from '../agent-host/localAgentServer.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { isFolder } from '../lib/fileIdentity.ts';
import { grantChosenFolder } from './project/chosenFolders.ts';
import { expandHome } from './textFiles.ts';
import { readRecipeFile } from './workingDirectories.ts';

/** Lets the user pick a folder, which the window may use from then on; it begins at `startPath`. */
export async function chooseDirectory(
  window: BrowserWindow,
  startPath?: string,
): Promise<FolderDialogResult> {
  const { canceled, filePaths } = await dialog.showOpenDialog(window, {
    properties: ['openDirectory', 'createDirectory'],
    defaultPath: await startFolder(startPath),
  });
  const [path] = filePaths;
  if (!canceled && path && !window.isDestroyed()) await grantChosenFolder(window, path);
  return { canceled, filePaths };
}

async function startFolder(startPath: string | undefined): Promise<string> {
  if (!startPath) return homedir();
  const path = expandHome(startPath);
  try {
    return (await stat(path)).isDirectory() ? path : dirname(path);
  } catch {
    console.error(`Default path does not exist: ${path}, falling back to home directory`);
    return homedir();
  }
}

export async function selectFileOrDirectory(startPath?: string): Promise<string | null> {
  const properties: OpenDialogOptions['properties'] = ['openFile'];
  if (process.platform === 'darwin') properties.push('openDirectory');
  const defaultPath = await startFolder(startPath);
  const { canceled, filePaths } = await dialog.showOpenDialog({ properties, defaultPath });
  return (!canceled && filePaths[0]) || null;
}

export async function selectRecipeFile(window: BrowserWindow): Promise<FileReadResult | null> {
  const recipes = join(agentRootFolder(), 'config', 'recipes');
  const { canceled, filePaths } = await dialog.showOpenDialog(window, {
    title: 'Select a recipe',
    defaultPath: (await isFolder(recipes)) ? recipes : homedir(),
    properties: ['openFile'],
    filters: [{ name: 'YAML recipes', extensions: ['yaml', 'yml'] }],
  });
  return !canceled && filePaths[0] ? await readRecipeFile(filePaths[0]) : null;
}

export async function selectImportSessionFile(): Promise<ImportedFile | null> {
  const { canceled, filePaths } = await dialog.showOpenDialog({
    title: 'Import session',
    defaultPath: homedir(),
    properties: ['openFile', 'showHiddenFiles'],
    filters: [
      { name: 'Session files', extensions: ['json', 'jsonl'] },
      { name: 'All files', extensions: ['*'] },
    ],
  });
  const [filePath] = filePaths;
  if (canceled || !filePath) return null;
  try {
    return { filePath, contents: await readFile(filePath, 'utf8') };
  } catch (error) {
    return { filePath, contents: '', error: errorMessage(error) };
  }
}

export async function showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogResult> {
  // Electron's own types want absent options left out.
  const given = Object.entries(options ?? {}).filter(([, value]) => value !== undefined);
  return await dialog.showSaveDialog(Object.fromEntries(given));
}
