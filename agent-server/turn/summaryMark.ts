import type { ModelPart } from '../contracts.ts';

export const SUMMARY_START = 'Summary of the conversation up to here:\n\n';

export const isSummary = (part: ModelPart): boolean =>
  part.type === 'text' && part.text.startsWith(SUMMARY_START);

/** How a summary has the user's own words beside it. */
export const quote = (text: string): string => `<user-message>\n${text}\n</user-message>`;

const QUOTES = /<user-message>\n([^]*?)\n<\/user-message>/g;

export const quotesIn = (part: ModelPart): ModelPart[] =>
  part.type === 'text' && isSummary(part)
    ? [...part.text.matchAll(QUOTES)].map(([, text = '']) => ({ type: 'text', text }))
    : [];

export const replaceQuotes = (summary: string, replace: (text: string) => string): string =>
  summary.replace(QUOTES, (_quote, text: string) => quote(replace(text)));
