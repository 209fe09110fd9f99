/** Stands at both ends of a struck-out text. Unicode keeps it for a program's own use. */
export const STRUCK = '\uFDD0';

/** Shows what is struck out to those who read plain text. */
export function spellStruck(text: string): string {
  return text.replaceAll(STRUCK, '~~');
}
