/*
 * Serves the file library, one per account and one per team. Each action first opens the library
 * that the request names, then runs a short act on it: reading acts answer straight away, while
 * changing acts check the right to write, save the state and answer with a fresh snapshot. The
 * acts alter the opened space in place, so that object must be the stored one and not a copy. The
 * state holds the names, sizes and folders; the bytes lie in a separate store under the file's id,
 * and the two must be changed in the right order.
 */
import {
  type Area,
  type CloudRequest,
  type Data,
  Refusal,
  type Service,
  textOf,
} from '../contract.ts';
import { findTeam, roleIn } from '../enterprise/teams.ts';
import { seedLibrary } from '../library/seed.ts';
import { emptySpace, newId, type Space, type StoredFile } from '../library/spaces.ts';
import { openOfficeLink } from '../office/officePage.ts';
import type { Account } from '../state.ts';

/** The most that the agent's tools read. */
const MAX_FILE_BYTES = 10 * 1024 * 1024;
const QUOTA_BYTES = 1024 ** 3;
const MAX_NAME = 240;
/** What a client refuses to take back. */
const badInFileName = /[\\/:\p{Cc}]/u;

/**
 * An opened library together with what this account may do in it. Without teamId it is the
 * account's own.
 */
interface Library {
  space: Space;
  canWrite: boolean;
  teamId?: string;
}

/**
 * An act must work synchronously. A promise would be spread as nothing by changing, and the state
 * would be saved before the work was done.
 */
type Act = (library: Library, data: Data) => object | void;

const usedBytes = ({ files }: Space) => files.reduce((sum, { size }) => sum + size, 0);

/**
 * Flattens the space into the answer, with canWrite and teamId beside it. The used bytes are
 * summed anew each time, so no counter has to be kept in step with the files.
 */
function snapshotOf({ space, ...library }: Library) {
  return {
    ...library,
    files: space.files,
    folders: space.folders,
    maxFileBytes: MAX_FILE_BYTES,
    usedBytes: usedBytes(space),
    quotaBytes: QUOTA_BYTES,
    onlineOffice: true,
    teamLibraries: true,
  };
}

function checkWritable({ canWrite }: Library): void {
  if (!canWrite) throw new Refusal(403, '你在这个团队空间只能查看，不能修改。');
}

function findFile({ space }: Library, data: Data): StoredFile {
  const file = space.files.find(({ id }) => id === data['id']);
  if (!file) throw new Refusal(404, '文件不存在，可能已被删除。请刷新后重试。');
  return file;
}

/** Null for the root. */
function folderOf({ space }: Library, id: unknown): string | null {
  if (id === undefined || id === null) return null;
  const folder = space.folders.find((known) => known.id === id);
  if (!folder) throw new Refusal(404, '文件夹不存在，请刷新后重试。');
  return folder.id;
}

/**
 * Node's decoder skips characters that are not base64 instead of failing, so the length has to
 * prove that nothing was lost. "TWE=" has 4 characters and one "=", which makes 3 - 1 = 2 bytes
 * and passes; "TW!=" yields only 1 byte and is refused. An empty text passes here, and upload
 * refuses it.
 */
function readBytes(base64: string): Buffer {
  const bytes = Buffer.from(base64, 'base64');
  const padding = /={0,2}$/.exec(base64)?.[0].length ?? 0;
  if (base64.length % 4 !== 0 || bytes.length !== (base64.length / 4) * 3 - padding) {
    throw new Refusal(400, '文件内容不完整，请重新上传。');
  }
  return bytes;
}

/**
 * Names must be unique within one parent only, and case counts. When renaming, id exempts the
 * folder itself, so its present name is accepted again; when creating, id is undefined and exempts
 * none.
 */
function folderName({ space }: Library, name: string, parentId: string | null, id?: string) {
  if (!name || name.length > 120 || /[\\/\p{Cc}]/u.test(name)) {
    throw new Refusal(400, '请填写有效的文件夹名称，最多 120 个字符。');
  }
  const isTaken = (folder: Space['folders'][number]) =>
    folder.name === name && folder.parentId === parentId && folder.id !== id;
  if (space.folders.some(isTaken)) throw new Refusal(409, '这里已有同名的文件夹。');
  return name;
}

export function libraryArea(service: Service): Area {
  const { state, files, now } = service;

  async function openLibrary(account: Account, teamId: unknown): Promise<Library> {
    if (teamId === undefined || teamId === null) {
      // The account's own space is seeded before any act sees it, hence the await. A team's
      // library is taken as it stands.
      const space = state.section('library', emptySpace(), account);
      await seedLibrary(service, account, space);
      return { space, canWrite: true };
    }
    const team = findTeam(service, account, teamId);
    return { space: team.library, canWrite: roleIn(team, account) !== 'reader', teamId: team.id };
  }

  const reading =
    (act: Act) =>
    async ({ account }: CloudRequest, data: Data) =>
      act(await openLibrary(account, data['teamId']), data);

  /** Answers the library as it is afterwards. */
  const changing = (act: Act) =>
    reading((library, data) => {
      // The right is checked before the act, and the save comes after it. An act that refuses thus
      // skips the save, but it must refuse before its first change, since nothing is rolled back.
      checkWritable(library);
      const more = act(library, data);
      state.save();
      return { ...snapshotOf(library), ...more };
    });

  function upload(library: Library, data: Data) {
    const name = textOf(data['name']);
    if (!name.trim() || name.length > MAX_NAME || badInFileName.test(name)) {
      throw new Refusal(400, '请填写有效的文件名。');
    }
    const folderId = folderOf(library, data['folderId']);
    const bytes = readBytes(textOf(data['base64']));
    if (bytes.length === 0) throw new Refusal(400, '不能上传空文件。');
    if (bytes.length > MAX_FILE_BYTES) throw new Refusal(413, '单个文件不能超过 10 MB。');
    // A file that fills the quota exactly is still accepted.
    if (usedBytes(library.space) + bytes.length > QUOTA_BYTES)
      throw new Refusal(413, '云空间不足。');
    const id = newId();
    // The bytes are stored before the file is listed. If writing fails, the list still names only
    // files that can be read.
    files.write(id, bytes);
    library.space.files.unshift({ id, name, size: bytes.length, folderId, createdAt: now() });
    return data['returnCreatedId'] === true ? { createdId: id } : {};
  }

  return {
    list: reading(snapshotOf),
    download: reading((library, data) => {
      const { folderId: _folder, ...file } = findFile(library, data);
      return { ...file, base64: files.read(file.id).toString('base64') };
    }),
    upload: changing(upload),
    delete: changing((library, data) => {
      const file = findFile(library, data);
      library.space.files = library.space.files.filter((known) => known !== file);
      // The bytes go last: no file that is listed may lack them, whatever happens in between.
      state.save();
      files.remove(file.id);
    }),
    createFolder: changing((library, data) => {
      const parentId = folderOf(library, data['parentId']);
      const name = folderName(library, textOf(data['name']).trim(), parentId);
      library.space.folders.push({ id: newId(), name, parentId });
    }),
    renameFolder: changing((library, data) => {
      // folderOf gives null when no id is sent, and no folder has that id, so this ends in the 400
      // below. An unknown id is already refused with 404.
      const id = folderOf(library, data['id']);
      const folder = library.space.folders.find((known) => known.id === id);
      if (!folder) throw new Refusal(400, '请选择文件夹。');
      folder.name = folderName(library, textOf(data['name']).trim(), folder.parentId, folder.id);
    }),
    openOffice: reading((library, data) => {
      // This answers a link and no snapshot, so it is a reading act and must ask for the right to
      // write itself.
      checkWritable(library);
      return openOfficeLink(service, library.space, findFile(library, data));
    }),
    moveFile: changing((library, data) => {
      // The folder is looked up before the assignment happens, so an unknown one leaves the file
      // where it was. No folderId moves the file to the root.
      findFile(library, data).folderId = folderOf(library, data['folderId']);
    }),
  };
}
