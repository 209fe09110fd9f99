/** References that stand in the draft as text. */
import type { KnowledgeHit } from '../../../shared/account.ts';

const QUOTE_END = '【引用结束】';
const headingSigns: Record<string, string> = { '【': '[', '】': ']' };

/** A quotation as `shared/ownWords.ts` knows it: `heading` has 引用. Neither text can end it. */
export function quoteText(heading: string, text: string): string {
  const line = heading.replaceAll(/[【】\n\r\u2028\u2029]/g, (sign) => headingSigns[sign] ?? ' ');
  return `【${line}】\n${text.replaceAll(QUOTE_END, '[引用结束]')}\n${QUOTE_END}`;
}

export const quoteCloudFile = (name: string, text: string): string =>
  quoteText(`云资料引用 · ${name}`, text);

export const hitTitle = ({ title }: KnowledgeHit): string => title || '未命名资料';

/** The library, the source and the place in it, as far as they are known. */
export const hitPlace = ({ library, source, position }: KnowledgeHit): string =>
  [library, source, position !== null && `位置 ${position}`].filter(Boolean).join(' · ');

export function quoteKnowledgeHit(hit: KnowledgeHit): string {
  const heading = ['资料引用', hitTitle(hit), hitPlace(hit)].filter(Boolean).join(' · ');
  return quoteText(heading, hit.text);
}
