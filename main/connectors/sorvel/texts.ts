import { cutText } from '../../../shared/cutText.ts';

const CONTROLS = String.raw`\u0000-\u001f`;
/** These change the direction in which what follows is shown. */
const DIRECTIONS = String.raw`\u202a-\u202e\u2066-\u2069`;

const unseen = new RegExp(`[${CONTROLS}${DIRECTIONS}]`, 'g');
const unseenOrDeleted = new RegExp(String.raw`[${CONTROLS}\u007f${DIRECTIONS}]`, 'g');

const SHOWN_LENGTH = 150;

const unseenInText = new RegExp(`(?![\\t\\n\\r])[${CONTROLS}]|[${DIRECTIONS}]`);

/** Whether it holds what cannot be seen or turns the text, in one line or over several. */
export const hasUnseen = (text: string): boolean => text.search(unseen) >= 0;
export const hasUnseenInLines = (text: string): boolean => unseenInText.test(text);

/** A text of the service as one plain line; whole characters of it, at most `length` units. */
export const plainLine = (text: string, length: number): string =>
  cutText(text.replace(unseenOrDeleted, ' '), length);

/** What the chooser may show of a value; empty for anything but text. */
export function cleanSorvelText(value: unknown): string {
  return typeof value === 'string' ? cutText(value.replace(unseen, ' ').trim(), SHOWN_LENGTH) : '';
}
