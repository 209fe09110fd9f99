import { extractDocumentText, UNKNOWN_ENCODING } from '../../../composer/reading/documentText.ts';
import { isOfficeDocument } from '../../../shell/files/attachmentFiles.ts';
import { readUtf8File } from '../../../team/enterprise/utf8File.ts';

/** Whether the file's text can go into the knowledge of an enterprise. */
export const isImportable = (name: string): boolean =>
  /\.(?:docx|xlsx|pptx|pdf|md|markdown|txt|csv|tsv)$/i.test(name);

/** Fails with a text for the user. */
export async function readImportableText(file: File): Promise<string> {
  if (isOfficeDocument(file.name)) return extractDocumentText(file);
  const text = await readUtf8File(file, {
    tooLarge: '文本文件过大，请先拆分。',
    wrongEncoding: UNKNOWN_ENCODING,
  });
  if (!text.trim() || text.includes('\0')) throw new Error('没有可导入的正文。');
  return text;
}
