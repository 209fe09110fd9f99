import { lookupByExtension } from '../../../shared/byExtension.ts';
import type { LibraryFile } from '../../../shared/library.ts';

/** A file or folder of this computer, with the folder that was opened to reach it. */
export interface LibraryLocalEntry {
  readonly root: string;
  /** The folders from `root` down to the entry. */
  readonly parts: readonly string[];
  readonly name: string;
  readonly directory?: boolean;
  /** The conversation whose agent works in `root`; absent in a folder that the user chose. */
  readonly workspace?: string;
  readonly sessionId?: string;
}

export type LibraryItem = LibraryFile | LibraryLocalEntry;

export const isLocalEntry = (item: LibraryItem): item is LibraryLocalEntry => 'root' in item;

/** The key is the same for an item in every list, and in what is kept of it. */
export const libraryItemKey = (item: LibraryItem): string =>
  isLocalEntry(item) ? JSON.stringify([item.root, ...item.parts, item.name]) : `cloud:${item.id}`;

export const libraryTypeFilters = [
  '全部类型',
  '文档',
  '表格',
  '演示',
  '网页',
  '图片',
  '音视频',
  '其他',
] as const;
export type LibraryTypeFilter = (typeof libraryTypeFilters)[number];
type LibraryFileType = Exclude<LibraryTypeFilter, '全部类型'>;

const typeByExtension = lookupByExtension({
  文档: 'doc docx pdf rtf odt txt md markdown',
  表格: 'xls xlsx csv tsv ods',
  演示: 'ppt pptx odp',
  网页: 'htm html',
  图片: 'png jpg jpeg webp gif bmp svg',
  音视频: 'mp3 wav m4a mp4 mov webm',
} satisfies Partial<Record<LibraryFileType, string>>);

export const libraryFileType = (name: string): LibraryFileType =>
  (typeByExtension(name) as LibraryFileType | undefined) ?? '其他';

export function libraryItemLocation(item: LibraryItem): string {
  if (!isLocalEntry(item)) return '我的资料';
  const { root, parts, workspace } = item;
  if (workspace !== undefined) return [workspace, ...parts].join(' / ');
  return parts.at(-1) ?? root.split(/[\\/]/).findLast(Boolean) ?? '本机';
}
