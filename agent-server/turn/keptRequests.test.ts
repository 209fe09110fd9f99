/*
 * Checks what `withRequests` sets beside a summary, with messages made by small helpers and no
 * model or store behind them. The first case fixes the order of the pieces and what is left out;
 * the second shrinks the room until whole messages, or the middle of a single one, have to go.
 */
import { expect, test } from 'vitest';
import { type Message, type MessagePart, textOf, VISIBLE } from '../sessions/messages.ts';
import { withRequests } from './keptRequests.ts';
import { estimateTokens } from './modelMessages.ts';

let count = 0;
const said = (text: string, ...more: MessagePart[]): Message => ({
  id: `m${(count += 1)}`,
  role: 'user',
  created: 0,
  parts: [{ type: 'text', text }, ...more],
  metadata: VISIBLE,
});
const file = (text: string) =>
  `<orvane-file-v1>\nRead it.\n${JSON.stringify({ name: 'a.txt', text, path: '/w/a.txt' })}</orvane-file-v1>`;
const expert = (name: string) =>
  `<orvane-expert-v1 id="${name}">\nYou are ${name}\n</orvane-expert-v1>`;
const skill = (title: string) => `【技能 · ${title}】\nSteps of ${title}\n`;
const picture = { type: 'image' as const, data: 'AAAA', mimeType: 'image/png' };

test('a summary has the words, the choices and the last pictures of the user beside it', () => {
  const messages = [
    said(`Never change sales.csv\n\n${expert('Ann')}`, picture),
    said(`Read this\n\n${file(`Start ${'x'.repeat(9_000)} end`)}\n\n${skill('tables')}`),
    said(
      `Go on\n\n${expert('Bob')}\n\n<orvane-context-v1>\nFound: 7\n</orvane-context-v1>`,
      picture,
    ),
  ];
  const [text, ...pictures] = withRequests('In short', messages, 100_000);
  expect(pictures).toEqual([picture]);
  const written = text?.type === 'text' ? text.text : '';
  const parts = ['In short', 'tables】', 'You are Bob', 'Never change sales.csv', 'Read this'];
  const places = [...parts, '📎 /w/a.txt\nStart', 'end\n</user', 'Go on', 'Found: 7'].map((part) =>
    written.indexOf(part),
  );
  // A missing piece has the place -1. Since the first one must be at 0, a later -1 breaks the
  // rising order, so this also proves that each piece is there.
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  expect(places[0]).toBe(0);
  expect(written).not.toContain('You are Ann');
  expect(written.length).toBeLessThan(3_000);
});

test.for([
  {
    chat: 'a long chat',
    texts: ['The task', ...Array<string>(200).fill('more '.repeat(300)), 'The end'],
  },
  { chat: 'one long message', texts: [`The task ${'more '.repeat(20_000)} The end`] },
])('in a small window the first and the latest words of $chat are kept', ({ texts }) => {
  const messages = texts.map((text) => said(text));
  // A room of 8,000 leaves 800 tokens for the requests. At 50 tokens each that is 16 messages, so
  // of the 202 the first and the latest 15 are kept.
  const [text] = withRequests('In short', messages, 8_000);
  const written = textOf({ ...messages[0]!, parts: text ? [text] : [] });
  expect(written).toMatch(/The task[^]*The end/);
  expect(estimateTokens(written)).toBeLessThan(1_200);
});
