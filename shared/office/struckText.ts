/** At both ends of a text that is struck out. Unicode keeps it for a program's own use. */
export const STRUCK = '\uFDD0';

/** For those who read plain text. */
export function spellStruck(text: string): string {
  return text.replaceAll(STRUCK, '~~');
}
