import { stripVTControlCharacters } from 'node:util';
import { cutText } from '../../../shared/cutText.ts';

const LONGEST_COMPLAINT = 500;

/** Identifiers look the same: of those too the agent learns nothing. */
const hideKeys = (text: string) =>
  text.replace(/[\w.~+/=-]{24,}/g, (word) =>
    /\d/.test(word) && /[a-z]/i.test(word) ? '***' : word,
  );

/** What an outside tool says about its failure, for the agent: short and without keys. */
export function readComplaint(output: string): string {
  const [complaint = ''] = stripVTControlCharacters(output)
    .trim()
    .split(/\n\s*Usage:/i);
  return cutText(
    hideKeys(complaint.slice(0, 4 * LONGEST_COMPLAINT)).replace(/\s+/g, ' '),
    LONGEST_COMPLAINT,
  ).trim();
}
