import { splitCommand } from '../../../shared/slashCommand.ts';

/** The beginning of a mention or a command that the caret stands in. */
export interface MentionTrigger {
  readonly isSlashCommand: boolean;
  /** Where "@" or "/" stands in the text. */
  readonly mentionStart: number;
  /** What was typed behind it. */
  readonly query: string;
}

/** Input methods may write both signs in their full width. */
const isCommand = (text: string): boolean =>
  /^[/／]$/.test(text) || (/^[/／]/.test(text) && splitCommand(text) !== undefined);

/** The last "@" of the word before the caret, but for those of e-mail addresses, packages and links. */
function findMention(text: string, caret: number): number {
  for (let place = caret - 1; place >= 0 && !/\s/.test(text.charAt(place)); place -= 1) {
    if (/[@＠]/.test(text.charAt(place)) && !/[\w./-]/.test(text.charAt(place - 1))) return place;
  }
  return -1;
}

export function findTrigger(text: string, caret: number): MentionTrigger | undefined {
  const isSlashCommand = isCommand(text);
  const mentionStart = isSlashCommand ? 0 : findMention(text, caret);
  const query = text.slice(mentionStart + 1, caret);
  if (mentionStart < 0 || caret <= mentionStart || /\s/.test(query)) return undefined;
  return { isSlashCommand, mentionStart, query };
}
