/*
 * Checks which part of a recorded message remains as the words of the user or the agent. The table
 * passes one content at a time through `messageText` for the role of the user; the last test sets
 * a time limit of one second for a text full of opened reminders.
 */
import { expect, test } from 'vitest';
import type { HistorySource } from './historyLines.ts';
import { messageText } from './historyText.ts';

const picture = { type: 'input_image', image_url: 'data:' };
const text = (value: string) => ({ type: 'input_text', text: value });

test.each<[what: string, source: HistorySource, content: unknown, expected: string]>([
  ['a plain text', 'Claude Code', ' 你好 ', '你好'],
  ['its parts', 'Codex', [text('看图'), picture, { type: 'tool_use' }, 7], '看图\n[原会话图片]'],
  [
    'a text between reminders',
    'Claude Code',
    '<system-reminder>a\n</system-reminder>好<System-Reminder>b</system-reminder>',
    '好',
  ],
  ['what only the model reads', 'Codex', '<environment_context>\n/home', ''],
  ['another tag', 'Codex', '<environment_contexts>', '<environment_contexts>'],
  ['the output of a command', 'Claude Code', '<local-command-stdout>ok', ''],
  ['the rules of a project', 'Codex', '# AGENTS.md instructions for /home', ''],
  ['the mark of a picture', 'Codex', '<image name=1>', ''],
  [
    'a request with files',
    'Codex',
    '# Files mentioned by the user:\n## a.txt\n## My request:\n 总结',
    '总结',
  ],
])('of %s only what the user said is kept', (_what, source, content, expected) => {
  expect(messageText(source, 'user', content)).toBe(expected);
});

test('a text of starts without an end takes no time', () => {
  const starts = '<system-reminder>'.repeat(100_000);
  const begun = performance.now();
  // An agent's text is only trimmed, so its tag stays.
  expect(messageText('Codex', 'assistant', '<b> ')).toBe('<b>');
  // Nothing is removed, as no start stands before the one end: 1 + 18 + 100,000 × 17 characters
  // are 1,700,019.
  expect(messageText('Codex', 'user', `a</system-reminder>${starts}`)).toHaveLength(1_700_019);
  expect(performance.now() - begun).toBeLessThan(1_000);
});
