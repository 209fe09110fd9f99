/**
 * The command that a message begins with, and what follows it. A path, a comment in code and a
 * lone slash are none. Input methods may write the slash in its full width, and a Chinese comma
 * needs no blank.
 */
export function splitCommand(text: string): { word: string; more: string } | undefined {
  const found = /^\s*[/／](?=[\p{L}\p{N}_])([^\s/\\，：]+)(?:[\s，：]([^]*))?$/u.exec(text);
  return found ? { word: found[1]!, more: (found[2] ?? '').trim() } : undefined;
}
