/** The beginning of a mention or a command that the caret stands in. */
export interface MentionTrigger {
  readonly isSlashCommand: boolean;
  /** Where "@" or "/" stands in the text. */
  readonly mentionStart: number;
  /** What was typed behind it. */
  readonly query: string;
}

export function findTrigger(text: string, caret: number): MentionTrigger | undefined {
  const isSlashCommand = text.startsWith('/');
  const mentionStart = isSlashCommand ? 0 : text.slice(0, caret).lastIndexOf('@');
  const query = text.slice(mentionStart + 1, caret);
  if (mentionStart < 0 || caret <= mentionStart || /[ \r\n]/.test(query)) return undefined;
  return { isSlashCommand, mentionStart, query };
}
