/*
 * Turns a local file into a draft: the extension picks the way to extract the text, and the file
 * name gives title and source, cut to their greatest lengths.
 */
import { cutText } from '../../../../shared/cutText.ts';
import { extractDocumentText, UNKNOWN_ENCODING } from '../../../composer/reading/documentText.ts';
import type { KnowledgeDraft } from '../knowledgeScreen.ts';
import { fileTitle, readUtf8File } from '../utf8File.ts';

const knowledgeOfficeExtensions = ['.pdf', '.docx', '.xlsx'];
const knowledgeTextExtensions = ['.txt', '.md', '.csv', '.tsv', '.log', '.json'];
export const knowledgeExtensions = [...knowledgeOfficeExtensions, ...knowledgeTextExtensions];

export const LONGEST_TITLE = 160;
export const LONGEST_SOURCE = 240;

/**
 * The extension starts at the last dot, in lower case: 说明.V2.TXT gives .txt, and a file named just
 * txt gives none and is refused.
 */
function extractText(file: File): Promise<string> {
  const extension = /\.[^.]*$/.exec(file.name)?.[0].toLowerCase() ?? '';
  if (knowledgeOfficeExtensions.includes(extension)) return extractDocumentText(file);
  if (!knowledgeTextExtensions.includes(extension)) throw new Error('当前不支持此文件格式。');
  return readUtf8File(file, {
    tooLarge: '文本文件过大，请拆分后重试。',
    wrongEncoding: UNKNOWN_ENCODING,
  });
}

/** The draft of a document made of a local file. Fails with a text for the user. */
export async function readLocalKnowledgeFile(file: File): Promise<KnowledgeDraft> {
  // The text is kept untrimmed, and a long one is not refused here; ImportPanel checks its length
  // before saving.
  const text = await extractText(file);
  if (!text.trim() || text.includes('\0')) throw new Error('文件没有可导入的文本。');
  return {
    title: cutText(fileTitle(file.name), LONGEST_TITLE),
    source: cutText(file.name, LONGEST_SOURCE),
    text,
  };
}
