import { knowledgeTextLimit } from '../../../../shared/enterprise.ts';
import { extractDocumentText } from '../../../composer/reading/documentText.ts';
import { readUtf8File } from '../utf8File.ts';

export const REPORT_TOO_LONG = '报表正文超过 24,000 字符，请拆分后再导入。';

// Tab, line feed and carriage return belong to a table.
// oxlint-disable-next-line no-control-regex -- they are what is looked for
const UNWANTED = /[\u0000-\u0008\u000B\u000C\u000E-\u001F]/;

function extractText(file: File): Promise<string> {
  if (/\.xlsx$/i.test(file.name)) return extractDocumentText(file);
  if (!/\.csv$/i.test(file.name)) throw new Error('请选择 CSV 或 XLSX 报表。');
  return readUtf8File(file, {
    tooLarge: 'CSV 超过 250 KB，请拆分后再导入。',
    wrongEncoding: '请将 CSV 另存为 UTF-8 编码后重试。',
  });
}

/** The text of a report. Fails with a text for the user. */
export async function readReportFile(file: File): Promise<string> {
  const text = (await extractText(file)).trim();
  if (!text || UNWANTED.test(text)) throw new Error('文件没有可用的报表正文。');
  if (text.length > knowledgeTextLimit) throw new Error(REPORT_TOO_LONG);
  return text;
}
