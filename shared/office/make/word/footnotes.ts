/** Footnotes in Markdown: `[^1]` within a text, and `[^1]: …` at the beginning of a line. */
import { type Token, type TokenizerExtension, walkTokens } from 'marked';
import type { WordToken } from './markdownTokens.ts';

export interface NoteMark {
  type: 'noteMark';
  raw: string;
  name: string;
}

export interface Note {
  type: 'note';
  raw: string;
  name: string;
  tokens: Token[];
}

export type Notes = ReadonlyMap<string, Note>;

const MARK = /^\[\^([^[\]\s]+)\](?!\()/;
/** The further lines of a note stand further in. */
const NOTE = /^ {0,3}\[\^([^\]\s]+)\][:：][ \t]*([^\n]*(?:(?:\n {2,}|\n+(?: {4}|\t))[^\n]+)*)\n*/;

/** A heading over the notes goes, since nothing is left below it. */
const THEIR_HEADING =
  /^[#*\s]*(?:注释?|脚注|尾注|(?:foot|end)?notes|fu(?:ß|ss)noten|anmerkungen)[:：*\s]*$/i;

const noteMark: TokenizerExtension = {
  name: 'noteMark',
  level: 'inline',
  start: (rest) => rest.indexOf('[^'),
  tokenizer(rest) {
    const [raw, name] = MARK.exec(rest) ?? [];
    return raw ? { type: 'noteMark', raw, name } : undefined;
  },
};

const note: TokenizerExtension = {
  name: 'note',
  level: 'block',
  tokenizer(rest) {
    const [raw, name, text = ''] = NOTE.exec(rest) ?? [];
    const tokens = this.lexer.inlineTokens(text.replace(/\n\s+/g, '\n'));
    return raw ? { type: 'note', raw, name, tokens } : undefined;
  },
};

export const footnoteRules = { extensions: [noteMark, note] };

/** Takes out the notes that the text names; others stay where they are, as they were typed. */
export function takeNotes(tokens: readonly WordToken[]): { tokens: WordToken[]; notes: Notes } {
  const named = new Set<string>();
  void walkTokens(tokens.filter(({ type }) => type !== 'note') as Token[], (token) => {
    if (token.type === 'noteMark') named.add(token['name']);
  });
  const notes = new Map<string, Note>();
  const kept: WordToken[] = [];
  for (const token of tokens) {
    if (token.type !== 'note' || !named.has(token.name) || notes.has(token.name)) kept.push(token);
    else notes.set(token.name, token);
  }
  if (kept.at(-1) === tokens.at(-1)) return { tokens: kept, notes };
  const last = kept.findLastIndex(({ type, raw }) => type !== 'hr' && !THEIR_HEADING.test(raw));
  return { tokens: kept.slice(0, last + 1), notes };
}
