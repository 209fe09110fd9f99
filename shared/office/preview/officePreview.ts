import type { OfficeKind } from '../edit/editPage.ts';
import { openPackage } from '../officePackage.ts';
import { extractSheetRows } from '../officeText.ts';
import { parseDocxPreview } from './docxPreview.ts';
import { parsePptxPreview } from './pptxPreview.ts';
import type { DocumentPreviewModel, PreviewBlock, PreviewPage } from './previewModel.ts';

const LARGEST_WORKBOOK_BYTES = 8 * 1024 * 1024;
const MOST_COLUMNS = 256;
const MOST_CELLS = 20_000;

async function parseXlsxPreview(bytes: Uint8Array): Promise<DocumentPreviewModel> {
  if (bytes.length > LARGEST_WORKBOOK_BYTES) throw new Error('文件超过 8 MB，请拆分后再导入。');
  const sheets = await extractSheetRows(bytes, { asShown: true });
  const pages = sheets.map(({ name, rows, comments }): PreviewPage => {
    const cells = rows.reduce((sum, row) => sum + Math.max(1, row.length), 0);
    if (cells > MOST_CELLS || rows.some((row) => row.length > MOST_COLUMNS)) {
      throw new Error('表格过大，请在 Excel 中打开。');
    }
    const notes = comments.map((text): PreviewBlock => ({ kind: 'note', text }));
    return { name, blocks: [{ kind: 'table', rows }, ...notes] };
  });
  return { format: 'Excel 工作表预览', pages };
}

/** Fails with a text for the user. */
export async function openOfficePackage(
  bytes: Uint8Array,
  kind: OfficeKind,
): Promise<DocumentPreviewModel> {
  if (kind === 'xlsx') return parseXlsxPreview(bytes);
  const file = await openPackage(bytes, { tooManyParts: '文件项目过多，无法预览。' });
  return kind === 'docx' ? parseDocxPreview(file) : parsePptxPreview(file);
}
