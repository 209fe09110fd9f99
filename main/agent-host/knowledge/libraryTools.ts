/*
 * Carries out the two library calls of an agent: finding files by name and reading one of them in
 * portions. The arguments arrive unchecked, so both calls check them before they touch the
 * library. Listing filters and pages a snapshot right here, while reading passes the downloaded
 * pieces to an Office job together with a window for text and one for pages.
 */
import { isFileId, toListedFile } from '../../files/office/cloudFile.ts';
import { runOfficeJob } from '../../files/office/runOfficeJob.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';

interface LibraryAccess {
  readonly list: () => Promise<unknown>;
  /** Answers the pieces of a JSON text. */
  readonly download: (id: string) => Promise<Uint8Array<ArrayBuffer>[]>;
}

const LARGEST_OFFSET = 10 * 1024 * 1024;
const MOST_PAGES = 10;

function checkRange(value: unknown, lowest: number, highest: number): number {
  // Both ends are allowed. NaN fails the comparisons, and fractions are refused on the next line.
  const isInside = typeof value === 'number' && value >= lowest && value <= highest;
  if (isInside && Number.isInteger(value)) return value;
  throw new Error('资料库查询范围无效。');
}

/**
 * Has to be applied to both the keyword and the name: it turns 'ＰＬＡＮ' into 'plan', so that either
 * spelling finds the other.
 */
const toKeyword = (text: string) => text.normalize('NFKC').toLowerCase();

async function list(args: JsonObject, library: LibraryAccess) {
  const { query = '' } = args;
  if (typeof query !== 'string' || query.length > 240) throw new Error('资料库文件名关键词过长。');
  const offset = checkRange(args['offset'] ?? 0, 0, 1_000);
  const limit = checkRange(args['limit'] ?? 20, 1, 50);
  const snapshot = await library.list();
  const records = isObject(snapshot) ? snapshot['files'] : undefined;
  if (!Array.isArray(records)) throw new Error('资料库暂时无法列出文件，请稍后重试。');
  // A blank query becomes the empty string, which every name includes, so all valid files are
  // listed.
  const keyword = toKeyword(query.trim());
  const found = records
    .map(toListedFile)
    .filter((file) => file !== undefined)
    .filter(({ name }) => toKeyword(name).includes(keyword));
  // Offsets count matches, not records: with 2 matches, offset 0 and limit 1 give a next offset of
  // 1, and offset 1 then gives null.
  const end = offset + limit;
  return {
    location: '资料库 / 我的资料',
    total: found.length,
    files: found.slice(offset, end),
    next_offset: end < found.length ? end : null,
  };
}

async function read(args: JsonObject, library: LibraryAccess) {
  const { file_id: id, archive_entry: entry, reference } = args;
  if (!isFileId(id)) throw new Error('请使用资料库文件列表返回的文件标识。');
  const offset = checkRange(args['offset'] ?? 0, 0, LARGEST_OFFSET);
  const limit = checkRange(args['limit'] ?? 8_000, 1, 16_000);
  if (entry !== undefined && (typeof entry !== 'string' || entry.length > 500)) {
    throw new Error('参考文件在压缩包内的名称无效。');
  }
  // One limit serves two units: 50 means 50 characters of a text but 10 pages of a document.
  // Without a limit the text default of 8,000 must not pass for a page count, so undefined is
  // handed on.
  const pages = args['limit'] === undefined ? undefined : Math.min(limit, MOST_PAGES);
  return runOfficeJob('readLibraryFile', await library.download(id), id, {
    isReference: reference === true,
    text: { offset, limit },
    pages: { offset, limit: pages, entry },
  });
}

const tools = { library_list: list, library_read: read };
type LibraryTool = keyof typeof tools;

/**
 * Own keys only, or an inherited name such as 'toString' would pass as a tool.
 */
export const isLibraryTool = (name: string): name is LibraryTool => Object.hasOwn(tools, name);

/** Lists and reads the files that the user keeps in the cloud. */
export function runLibraryTool(
  name: LibraryTool,
  args: JsonObject,
  library: LibraryAccess,
): Promise<object> {
  return tools[name](args, library);
}
