/** What the library does to files and folders. Each action names itself while it runs. */
import { type EnterpriseTeam, readEnterpriseListing } from '../../../shared/enterprise.ts';
import {
  isLibraryFileName,
  type LibraryFile,
  type LibraryFolder,
  type LibrarySnapshot,
} from '../../../shared/library.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { download } from '../../shell/files/download.ts';
import {
  createLibraryFolder,
  createLibraryOfficeDoc,
  deleteLibraryFile,
  downloadLibraryFile,
  listLibraryFiles,
  moveLibraryFile,
  renameLibraryFolder,
  uploadLibraryFile,
} from '../../shell/files/libraryFiles.ts';
import { noteUnsavedEdits } from '../../shell/navigation/unsavedEdits.ts';
import { formatBytes } from '../../shell/texts/formats.ts';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { isOfficeKind, type NewDocument } from './dialogs/newDocument.ts';
import type { Library } from './library.ts';
import { isLocalEntry, type LibraryItem, type LibraryLocalEntry } from './libraryItems.ts';
import { creationFolder } from './libraryState.ts';

const readItem = (library: Library, item: LibraryItem): Promise<File> =>
  isLocalEntry(item) ? library.local.read(item) : downloadLibraryFile(library.target, item.id);

/** Enters a folder of this computer; shows any file. */
export function openItem(library: Library, item: LibraryItem): void {
  if (isLocalEntry(item) && item.directory) {
    library.local.enter(item);
    library.search('');
    return;
  }
  void library.runLibraryAction('正在读取…', async () => {
    const file = await readItem(library, item);
    library.history.change(item, 'open');
    library.show({ kind: 'preview', file });
  });
}

/** Brings a cloud file to this computer, or a file of this computer to the cloud. */
export function transferItem(library: Library, item: LibraryItem): void {
  const isLocal = isLocalEntry(item);
  void library.runLibraryAction(isLocal ? '正在上传…' : '正在下载…', async () => {
    const file = await readItem(library, item);
    if (isLocal) return uploadLibraryFiles(library, [file]);
    download(file);
    library.history.change(item, 'open');
  });
}

function assertFits({ size, name }: File, limits: LibrarySnapshot): void {
  const { maxFileBytes, usedBytes, quotaBytes } = limits;
  if (!isLibraryFileName(name)) throw new Error('请填写有效的文件名。');
  if (size > maxFileBytes) throw new Error(`单文件上限 ${formatBytes(maxFileBytes)}`);
  if (size + usedBytes > quotaBytes) throw new Error('云空间不足');
}

/** A file that fails is named, the others still go. The window asks before it closes meanwhile. */
async function uploadLibraryFiles(library: Library, files: readonly File[]): Promise<void> {
  if (files.length === 0) return;
  const folderId = creationFolder(library.state.get());
  let limits = library.state.get().snapshot ?? (await listLibraryFiles(library.target));
  const failures: string[] = [];
  const holder = `upload ${crypto.randomUUID()}`;
  noteUnsavedEdits(holder, true);
  for (const [index, file] of files.entries()) {
    library.change({ busy: `正在上传 ${index + 1} / ${files.length}` });
    try {
      assertFits(file, limits);
      limits = await uploadLibraryFile(library.target, file, folderId);
      library.take(limits);
    } catch (error) {
      failures.push(`${file.name} · ${coreErrorText(error) || '上传失败'}`);
    }
  }
  noteUnsavedEdits(holder, false);
  if (failures.length < files.length) library.showFolder(folderId);
  library.report(failures.join('，').replaceAll('。，', '，'));
}

export const upload = (library: Library, files: readonly File[]): Promise<void> =>
  library.runLibraryAction('正在上传…', () => uploadLibraryFiles(library, files));

/** What an Office file's text became, for whoever wants to go on writing. */
async function createOfficeDoc(library: Library, { name, body }: NewDocument): Promise<void> {
  const folderId = creationFolder(library.state.get());
  const snapshot = await createLibraryOfficeDoc(library.target, { name, body, folderId });
  library.take(snapshot);
  library.showFolder(folderId);
  library.closeDialog();
  const created = snapshot.files.find(({ id }) => id === snapshot.createdId);
  if (snapshot.onlineOffice && created) library.editOnline(created);
}

export const createDocument = (library: Library, document: NewDocument): Promise<void> =>
  library.runLibraryAction('正在保存…', async () => {
    if (isOfficeKind(document.kind)) return createOfficeDoc(library, document);
    // The service takes no empty file.
    const file = new File([document.body || '\n'], document.name);
    await uploadLibraryFiles(library, [file]);
    if (!library.state.get().error) library.closeDialog();
  });

/** Makes a new folder, or gives `folder` another name. */
export const saveFolder = (
  library: Library,
  folder: LibraryFolder | undefined,
  name: string,
): Promise<void> =>
  library.runLibraryAction('正在保存文件夹…', async () => {
    if (folder) library.take(await renameLibraryFolder(library.target, folder.id, name));
    else {
      const parentId = creationFolder(library.state.get());
      library.take(await createLibraryFolder(library.target, name, parentId));
      library.showFolder(parentId);
    }
    library.closeDialog();
  });

export const moveItem = (
  library: Library,
  { id }: LibraryFile,
  folderId: string | null,
): Promise<void> =>
  library.runLibraryAction('正在移动文件…', async () => {
    library.take(await moveLibraryFile(library.target, id, folderId));
    library.closeDialog();
  });

export const deleteItem = (library: Library, item: LibraryFile): Promise<void> =>
  library.runLibraryAction('正在删除…', async () => {
    library.take(await deleteLibraryFile(library.target, item.id));
    library.history.change(item, 'remove');
  });

export const revealItem = (library: Library, item: LibraryLocalEntry): Promise<void> =>
  library.runLibraryAction('正在定位…', () => library.local.reveal(item));

export const chooseLocalFolder = (library: Library): Promise<void> =>
  library.runLibraryAction('正在选择文件夹…', async () => {
    if (await library.local.choose()) library.goTo('本地产物');
  });

/** Puts a request into the composer; the user sends it. */
export const createByInspiration = (library: Library): Promise<void> =>
  library.runLibraryAction('正在打开对话…', () =>
    desktopBridge.orvaneWorkbenchDraft(
      library.username,
      '请根据我的想法创建一份可编辑的文档。我的想法是：',
    ),
  );

/** With `createFolder` it offers only the teams whose space the user may change. */
export const chooseTeam = (library: Library, createFolder: boolean): Promise<void> =>
  library.runLibraryAction('正在读取团队…', async () => {
    const answer = await createWorkbenchRequester(library.username, 'enterprise')('list');
    const isOffered = ({ id, role }: EnterpriseTeam) =>
      (library.billingTeamId === undefined || id === library.billingTeamId) &&
      (!createFolder || role !== 'reader');
    const teams = readEnterpriseListing(answer).teams.filter(isOffered);
    library.show({ kind: 'teams', teams, createFolder });
  });
