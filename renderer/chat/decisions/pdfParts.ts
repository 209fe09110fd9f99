import { z } from '../../agent/records/zod.ts';
import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';

/** The argument that tells which pages of which files a new PDF is made of. */
export const PDF_PARTS = 'parts';

const pdfParts = z.array(z.strictObject({ path: z.string(), pages: z.string().optional() }));

/** A line for each part: "合同.pdf：第 1,4,7-末 页". Nothing for any other value. */
export function describePdfParts(value: unknown): string | undefined {
  return pdfParts
    .safeParse(value)
    .data?.map(({ path, pages }) => {
      const numbers = pages?.replace(/-(?=\s*(?:,|$))/g, '-末');
      const line = `${path}：${numbers ? `第 ${numbers} 页` : '全部页面'}`;
      return showHiddenCharacters(line, '↵');
    })
    .join('\n');
}
