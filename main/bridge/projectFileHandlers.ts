/*
 * Serves a window's requests on project files: listing a folder, reading, previewing, copying and
 * saving back, and picking a library folder. Requests on a single file mostly pass through
 * `onFile`, which turns the page's arguments into an address holding the asking window's id;
 * `resolveFile` or a file module then works from that address. Library folders and media previews
 * outlive the request, so their release is registered with `releaseWithWindow`.
 */
import { pathToFileURL } from 'node:url';
import { dialog, shell, type BrowserWindow } from 'electron';
import { accountRevision } from '../cloud/accountSwitch.ts';
import { ownerContext } from '../cloud/owner.ts';
import { copyProjectFile } from '../files/project/copies.ts';
import {
  rememberLibraryFolder,
  restoreLibraryFolder,
  revokeLibraryFolder,
} from '../files/project/libraryFolders.ts';
import { listProjectFolder } from '../files/project/listing.ts';
import { createMediaPreview, releaseMediaPreview } from '../files/project/mediaPreviews.ts';
import { readProjectFile, resolveFile, type FileAddress } from '../files/project/projectFiles.ts';
import { saveDocumentBack } from '../files/project/saveBack.ts';
import { releaseWithWindow } from '../lib/windowResources.ts';
import type { ChatCaller, SomeOperations } from './serve.ts';

/** An operation on one file of a folder that the asking window was given. */
function onFile<Result>(act: (address: FileAddress, window: BrowserWindow) => Promise<Result>) {
  // The id comes from the caller and not from the page's arguments, so a page cannot act under the
  // folders given to another window.
  return ({ window }: ChatCaller, root: string, parts: string[], name: string) =>
    act({ windowId: window.id, root, parts, name }, window);
}

async function openInCode(address: FileAddress): Promise<void> {
  // The URL form percent-encodes the path: `/a b#1.ts` becomes `/a%20b%231.ts`, so the `#` is not
  // read as the start of a fragment.
  const { host, pathname } = pathToFileURL((await resolveFile(address)).path);
  // A network path such as `\\server\share\a.ts` puts `server` into the host, which the pathname
  // lacks; going on would open `/share/a.ts` instead.
  if (host) throw new Error('仅支持本地项目文件');
  await shell.openExternal(`vscode://file${pathname}`);
}

async function askCopyPath(window: BrowserWindow, defaultPath: string, extension: string) {
  const { canceled, filePath } = await dialog.showSaveDialog(window, {
    title: '另存副本（请选择新文件名）',
    defaultPath,
    filters: [{ name: extension.toUpperCase(), extensions: [extension] }],
  });
  return canceled ? undefined : filePath;
}

async function libraryFolder({ window }: ChatCaller, username: string, operation: string) {
  // Taken before the first wait, so that `isActive` turns false as soon as the account changes
  // while a dialog is open.
  const revision = accountRevision();
  const { owner } = ownerContext(revision, username);
  const isActive = () => revision === accountRevision() && !window.isDestroyed();
  const claim = { windowId: window.id, owner, isActive };
  releaseWithWindow(window, () => revokeLibraryFolder(claim.windowId));
  if (operation === 'restore') return await restoreLibraryFolder(claim);
  if (operation !== 'choose') throw new Error('文件夹操作无效。');
  const { canceled, filePaths } = await dialog.showOpenDialog(window, {
    title: '选择本地产物文件夹',
    properties: ['openDirectory', 'createDirectory'],
  });
  const [path] = filePaths;
  // The dialog may stay open for long, so the claim is checked again before the folder is
  // remembered. Cancelling, an empty choice and a lapsed claim all give null.
  return !canceled && path && isActive() ? await rememberLibraryFolder(claim, path) : null;
}

export const projectFileHandlers = {
  libraryFolder,
  composerList: ({ window }, root, parts, search) =>
    listProjectFolder(window.id, root, parts, search),
  composerRead: onFile(readProjectFile),
  projectFilePath: onFile(async (address) => (await resolveFile(address)).path),
  previewSize: async ({ window }, root, parts, name, changedSince = 0) => {
    const { size, status } = await resolveFile({ windowId: window.id, root, parts, name });
    // A file that was copied or unpacked keeps its old time of writing.
    const changedAt = Math.max(Number(status.mtimeMs), Number(status.ctimeMs));
    // Null means unchanged. With a write time of 1000, a status change at 5000 and `changedSince`
    // 3000, the later time 5000 counts and the size is returned; equal times also count as
    // changed.
    return changedAt < changedSince ? null : size;
  },
  previewMedia: onFile(async (address, window) => {
    const preview = await createMediaPreview(address);
    // A page can vanish without calling `releasePreviewMedia`, so the window's end releases the
    // preview too.
    releaseWithWindow(window, () => releaseMediaPreview(address.windowId, preview.url));
    return preview;
  }),
  releasePreviewMedia: ({ window }, url) => releaseMediaPreview(window.id, url),
  previewReveal: onFile(async (address) =>
    shell.showItemInFolder((await resolveFile(address)).path),
  ),
  previewInCode: onFile(openInCode),
  copyProjectFile: onFile((address, window) => copyProjectFile(window, address)),
  saveDocument: ({ window }, request, pickedPath) =>
    saveDocumentBack(window.id, request, pickedPath, (name, extension) =>
      askCopyPath(window, name, extension),
    ),
} satisfies SomeOperations;
