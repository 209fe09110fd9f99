/** The cloud library, as every screen reaches it. Each failure carries a text for the user. */
import {
  isLibraryFileName,
  type LibraryDownload,
  type LibraryFile,
  type LibrarySnapshot,
  type LibraryTarget,
} from '../../../shared/library.ts';
import { fromBase64 } from '../../../shared/office/base64.ts';
import { appConfig } from '../../agent/bridge.ts';
import { fileExtension } from '../../agent/paths.ts';
import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { createWorkbenchRequester } from '../workbenchRequest.ts';

/**
 * Gives a downloaded file its type by extension; one that is missing here becomes
 * `application/octet-stream`.
 */
const libraryMimeTypes: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  pdf: 'application/pdf',
  csv: 'text/csv',
  json: 'application/json',
  md: 'text/markdown',
  txt: 'text/plain',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
};

/** All other operations answer the library as it is afterwards. */
const answersWithoutSnapshot = new Set(['download', 'openOffice']);

/**
 * Every operation here goes through this function. A snapshot must hold an array of files and, for
 * a team, name that team. The answers of `download` and `openOffice` only have to be there, so
 * their callers check the rest. `Result` is a promise to the compiler alone.
 */
async function libraryRequest<Result = LibrarySnapshot>(
  target: LibraryTarget,
  operation: string,
  payload: object,
): Promise<Result> {
  // A bare string is a user name without a team.
  const { username, teamId } =
    typeof target === 'string' ? { username: target, teamId: undefined } : target;
  // The team comes last, so it wins over a `teamId` in the payload. Without a team the key is left
  // out altogether.
  const parameters = teamId === undefined ? payload : { ...payload, teamId };
  const result = await createWorkbenchRequester(username, 'library')(operation, parameters);
  const snapshot = answersWithoutSnapshot.has(operation) ? null : (result as LibrarySnapshot);
  if (!result || (snapshot && !Array.isArray(snapshot.files))) {
    throw new Error('云资料库暂时不可用');
  }
  // Files of another team must not pass for those of the team asked for: a request for `t1`
  // refuses an answer from `t2`. Without a team there is nothing to compare.
  if (snapshot && teamId !== undefined && snapshot.teamId !== teamId) {
    throw new Error('团队空间已变化，请重新打开资料库。');
  }
  return result as Result;
}

export const listLibraryFiles = (target: LibraryTarget): Promise<LibrarySnapshot> =>
  libraryRequest(target, 'list', {});

interface NewOfficeDoc {
  /** It ends in the extension of the wanted format. */
  name: string;
  /** Plain text. */
  body: string;
  folderId: string | null;
}

export const createLibraryOfficeDoc = (
  target: LibraryTarget,
  { name, body, folderId }: NewOfficeDoc,
): Promise<LibrarySnapshot> => libraryRequest(target, 'createOffice', { name, body, folderId });

export const deleteLibraryFile = (target: LibraryTarget, id: string): Promise<LibrarySnapshot> =>
  libraryRequest(target, 'delete', { id });

export const createLibraryFolder = (
  target: LibraryTarget,
  name: string,
  parentId: string | null,
): Promise<LibrarySnapshot> => libraryRequest(target, 'createFolder', { name, parentId });

export const renameLibraryFolder = (
  target: LibraryTarget,
  id: string,
  name: string,
): Promise<LibrarySnapshot> => libraryRequest(target, 'renameFolder', { id, name });

/**
 * A null `folderId` is sent as it is, whereas an upload leaves it out.
 */
export const moveLibraryFile = (
  target: LibraryTarget,
  id: string,
  folderId: string | null,
): Promise<LibrarySnapshot> => libraryRequest(target, 'moveFile', { id, folderId });

/** The text after the comma of the file's data URL. */
async function readFileBase64(file: File): Promise<string> {
  const url = await readAsDataUrl(file).catch(() => {
    throw new Error('无法读取文件');
  });
  // Base64 has no comma, so the first one ends the header: `data:text/plain;base64,QUJD` gives
  // `QUJD`.
  return url.slice(url.indexOf(',') + 1);
}

export async function uploadLibraryFile(
  target: LibraryTarget,
  file: File,
  folderId?: string | null,
): Promise<LibrarySnapshot> {
  const base64 = await readFileBase64(file);
  // Null, undefined and an empty id all leave the key out of the request.
  const place = folderId ? { folderId } : {};
  return libraryRequest(target, 'upload', { name: file.name, base64, ...place });
}

/** A file of the library, once it has proved to be the one that was asked for. */
export async function downloadLibraryFile(target: LibraryTarget, id: string): Promise<File> {
  const answer = await libraryRequest<LibraryDownload>(target, 'download', { id });
  const { name, size, base64, createdAt } = answer;
  let bytes: Uint8Array<ArrayBuffer> | undefined;
  try {
    // A throw leaves `bytes` undefined, so that broken Base64 meets the same refusal as a wrong
    // id, size or name.
    bytes = fromBase64(base64);
  } catch {
    // Refused below.
  }
  // The size counts decoded bytes, not Base64 letters: `QUJD` has to come with 3.
  if (answer.id !== id || bytes?.length !== size || !isLibraryFileName(name)) {
    throw new Error('文件校验失败，请刷新后重试');
  }
  const type = libraryMimeTypes[fileExtension(name)] ?? 'application/octet-stream';
  return new File([bytes], name, { type, lastModified: createdAt });
}

/**
 * Goes by the end of the name in either case. The older `doc`, `xls` and `ppt` do not count as
 * editable.
 */
export const isEditableOfficeFile = ({ name }: Pick<LibraryFile, 'name'>): boolean =>
  /\.(?:docx|xlsx|pptx|odt|ods|odp)$/i.test(name);

/** The address of the online editor, which is good for this file alone. */
export async function openLibraryOfficeEditor(target: LibraryTarget, id: string): Promise<string> {
  const { url: text } = await libraryRequest<{ url: string }>(target, 'openOffice', { id });
  // Gives null for text that is no URL instead of throwing, so that such text also ends in the
  // message for the user.
  const url = URL.parse(text);
  const isEditor =
    url !== null &&
    url.origin === appConfig.get('serviceOrigin') &&
    !(url.username || url.password || url.search || url.hash) &&
    /^\/orvane\/office\/open\/[\w-]{43}$/.test(url.pathname);
  if (!isEditor) throw new Error('在线编辑链接无效，请刷新后重试');
  // Answers the parsed address that was checked, not the raw text, which the parser may have
  // normalized.
  return url.href;
}
