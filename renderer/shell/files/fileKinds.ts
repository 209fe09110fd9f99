/*
 * Sorts paths into the kinds that the user reads and writes byte counts as text. A kind comes from
 * the extension first and from the media type second; a path that neither knows gets one last
 * label, by which unknown files are told apart.
 */
import { fileExtension, mimeTypeForPath } from '../../agent/paths.ts';

const labelsByExtension: ReadonlyMap<string, string> = new Map(
  Object.entries({
    doc: 'Word',
    docx: 'Word',
    xls: '表格',
    xlsx: '表格',
    csv: '表格',
    tsv: '表格',
    ppt: '演示文稿',
    pptx: '演示文稿',
    pdf: 'PDF',
    htm: '网页',
    html: '网页',
    md: '文本',
    markdown: '文本',
    txt: '文本',
    json: '代码与配置',
  }),
);

const labelsByMediaType: Readonly<Record<string, string>> = {
  image: '图片',
  video: '视频',
  audio: '音频',
  text: '代码与配置',
};

/** The first half of a MIME type, as in "image". */
export const mediaTypeOf = (path: string): string => mimeTypeForPath(path)?.split('/', 1)[0] ?? '';

const UNKNOWN_KIND = '其他文件';

export function fileKindLabel(path: string): string {
  return (
    labelsByExtension.get(fileExtension(path)) ??
    labelsByMediaType[mediaTypeOf(path)] ??
    UNKNOWN_KIND
  );
}

/** The workspace opens no other files. */
export const hasKnownKind = (path: string): boolean => fileKindLabel(path) !== UNKNOWN_KIND;

/**
 * 1536 bytes give `1.5 KB`. MB is the largest unit, so 2048 MB stay `2048.0 MB`.
 */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2
    ? `${(bytes / 1024).toFixed(1)} KB`
    : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
