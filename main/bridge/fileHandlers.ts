/*
 * Connects a window's file, folder, git and recipe requests to the modules that do the work. The
 * handlers mainly pick what a module needs: the window as owner of a dialog, its id to find its
 * working directory, or a system folder. Only opening a folder and remembering a recent one have
 * logic of their own here.
 */
import { stat } from 'node:fs/promises';
import { app, shell } from 'electron';
import { addRecentDirectory, loadRecentDirectories } from '../app/recentDirectories.ts';
import {
  chooseDirectory,
  selectFileOrDirectory,
  selectImportSessionFile,
  selectRecipeFile,
  showSaveDialog,
} from '../files/fileDialogs.ts';
import { scanFolder } from '../files/folderScan.ts';
import {
  currentGitBranch,
  listGitBranches,
  listGitWorktrees,
  switchGitBranch,
} from '../files/git.ts';
import { revealPickedFile, saveImageDataUrl, showImageInFolder } from '../files/images.ts';
import { hasAcceptedRecipeBefore, recordRecipeHash } from '../files/recipeAcceptance.ts';
import { createTaskWorkspace } from '../files/taskWorkspaces.ts';
import { ensureDirectory, listFiles, writeTextFile } from '../files/textFiles.ts';
import { workingDirectories } from '../files/workingDirectories.ts';
import type { SomeOperations } from './serve.ts';

/** Opens a folder only: the system would run a program or a script instead of showing it. */
async function openDirectoryInExplorer(path: string): Promise<boolean> {
  // A path that does not exist makes `stat` reject, so it ends in the catch and answers false like
  // any other failure.
  try {
    // Must come before `openPath`, which would start whatever program belongs to a file.
    if (!(await stat(path)).isDirectory()) return false;
    // `openPath` does not reject on failure but resolves to an error text, which is empty on
    // success. Throwing it brings both kinds of failure to the same log line.
    const failure = await shell.openPath(path);
    if (failure) throw new Error(failure);
    return true;
  } catch (error) {
    console.error('Error opening directory in explorer:', error);
    return false;
  }
}

export const fileHandlers = {
  directoryChooser: ({ window }, startPath) => chooseDirectory(window, startPath),
  // This dialog gets no window, unlike the choosers above and below it.
  selectFileOrDirectory: (_caller, startPath) => selectFileOrDirectory(startPath),
  selectRecipeFile: ({ window }) => selectRecipeFile(window),
  selectImportSessionFile,
  showSaveDialog: (_caller, options) => showSaveDialog(options),
  openDirectoryInExplorer: (_caller, path) => openDirectoryInExplorer(path),
  // The window names no path: its id decides which working directory is read, here and in the
  // write below.
  readNimbrelhints: ({ window }) => workingDirectories.readNimbrelhints(window.id),
  writeNimbrelhints: ({ window }, text) => workingDirectories.writeNimbrelhints(window.id, text),
  writeFile: (_caller, path, text) => writeTextFile(path, text),
  ensureDirectory: (_caller, path) => ensureDirectory(path),
  listFiles: (_caller, path, suffix) => listFiles(path, suffix),
  scanFolder: (_caller, path) => scanFolder(path),
  createTaskWorkspace: () => createTaskWorkspace(app.getPath('documents')),
  revealPicked: (_caller, path) => revealPickedFile(path),
  orvaneSaveImage: ({ window }, dataUrl) => saveImageDataUrl(dataUrl, window),
  orvaneShowImageInFolder: (_caller, path) => showImageInFolder(path),
  // An empty or missing path is ignored without an error.
  addRecentDir: async (_caller, path) => {
    if (path) await addRecentDirectory(path);
  },
  listRecentDirs: loadRecentDirectories,
  listGitWorktreeDirs: (_caller, directory) => listGitWorktrees(directory),
  getGitBranchInfo: async (_caller, directory) => {
    const branch = await currentGitBranch(directory);
    // Null stays null instead of becoming an object with an empty branch, so a page can test the
    // answer itself.
    return branch === null ? null : { branch };
  },
  listGitBranches: (_caller, directory) => listGitBranches(directory),
  switchGitBranch: (_caller, directory, branch) => switchGitBranch(directory, branch),
  hasAcceptedRecipeBefore: (_caller, recipe) => hasAcceptedRecipeBefore(recipe),
  recordRecipeHash: (_caller, recipe) => recordRecipeHash(recipe),
} satisfies SomeOperations;
