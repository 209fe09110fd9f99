/** References that stand in the draft as text. */
import type { KnowledgeHit } from '../../../shared/account.ts';

export const QUOTE_END = '【引用结束】';

/** Nothing in a quoted text can end the quotation. */
export const withoutQuoteEnd = (text: string): string => text.replaceAll(QUOTE_END, '[引用结束]');

export const quoteCloudFile = (name: string, text: string): string =>
  `【云资料引用 · ${name}】\n${withoutQuoteEnd(text)}\n${QUOTE_END}`;

export const hitTitle = ({ title }: KnowledgeHit): string => title || '未命名资料';

/** The library, the source and the place in it, as far as they are known. */
export const hitPlace = ({ library, source, position }: KnowledgeHit): string =>
  [library, source, position !== null && `位置 ${position}`].filter(Boolean).join(' · ');

export function quoteKnowledgeHit(hit: KnowledgeHit): string {
  const heading = ['资料引用', hitTitle(hit), hitPlace(hit)].filter(Boolean).join(' · ');
  return `【${heading}】\n${hit.text}`;
}
