/**
 * Which sessions are for questions only, and what they gave up for that. Kept beyond the window, since
 * the session may be opened to tools again after a restart or from another window.
 */
import { removeText, storeText } from '../../lib/localTexts.ts';

const marker = (sessionId: string) => `orvane.ask.${sessionId}`;
const givenUp = (sessionId: string) => `orvane.ask-extensions.${sessionId}`;

export const isAsk = (sessionId: string): boolean =>
  localStorage.getItem(marker(sessionId)) === '1';

/** The fingerprints of the extensions that the session had before. */
export const extensionsGivenUp = (sessionId: string): ReadonlySet<string> =>
  new Set(localStorage.getItem(givenUp(sessionId))?.split('\n'));

export function markAsk(sessionId: string, fingerprints: Iterable<string>): void {
  const all = new Set([...extensionsGivenUp(sessionId), ...fingerprints]);
  storeText(givenUp(sessionId), [...all].join('\n'));
  storeText(marker(sessionId), '1');
}

export function unmarkAsk(sessionId: string): void {
  removeText(marker(sessionId));
  removeText(givenUp(sessionId));
}

/** A copy has no more tools than the session it was made of, and gets them back in the same way. */
export function copyAskMark(sessionId: string, copyId: string): void {
  if (isAsk(sessionId)) markAsk(copyId, extensionsGivenUp(sessionId));
}
