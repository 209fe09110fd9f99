import { expect, test } from 'vitest';
import type { MentionItem, MentionKind } from './mentionItems.ts';
import { orderCommands, orderMentions } from './mentionOrder.ts';
import { findTrigger } from './mentionTrigger.ts';

const entry = (itemType: MentionKind, relativePath: string, name: string, extra: string) => ({
  itemType,
  relativePath,
  name,
  extra,
  insertText: '',
});
const inProject = (path: string): MentionItem =>
  path.endsWith('/')
    ? entry('Directory', path.slice(0, -1), path.split('/').at(-2)!, `/projects/report/${path}`)
    : entry('File', path, path.split('/').at(-1)!, `/projects/report/${path}`);
const files = ['src/report.ts', 'notes.md', 'src/', 'lib/a/reports/', '报告.md'].map(inProject);
const agent = entry('Agent', 'reporter', 'reporter', 'Writes reports');

test.each([
  ['', ['reporter', 'src', '报告.md', 'notes.md', 'src/report.ts', 'lib/a/reports']],
  ['rep', ['reporter', 'src/report.ts', 'lib/a/reports']],
  ['报告', ['报告.md']],
  ['projects', []],
])('"@%s" offers what lies near and matches best', (query, shown) => {
  const found = orderMentions([...files, agent], query).map(({ relativePath }) => relativePath);
  expect(found).toEqual(shown);
});

test('"/" offers skills, commands and workflows; a whole name comes first', () => {
  const items = [
    entry('Recipe', 'weekly', '周报', '/recipes/weekly.yaml'),
    entry('Builtin', 'compact', '压缩对话上下文', ''),
    entry('Skill', 'excel', '表格', 'Makes compact tables'),
  ];
  const shown = (query: string) =>
    orderCommands(items, query).map(({ relativePath }) => relativePath);
  expect([shown(''), shown('comp'), shown('Compact')]).toEqual([
    ['excel', 'compact', 'weekly'],
    ['excel', 'compact'],
    ['compact', 'excel'],
  ]);
});

test.each([
  ['mail @rep|ort', { isSlashCommand: false, mentionStart: 5, query: 'rep' }],
  ['请看@报告|', { isSlashCommand: false, mentionStart: 2, query: '报告' }],
  ['a@b @|', { isSlashCommand: false, mentionStart: 4, query: '' }],
  ['总结＠报告|', { isSlashCommand: false, mentionStart: 2, query: '报告' }],
  ['看@logo@2x|', { isSlashCommand: false, mentionStart: 1, query: 'logo@2x' }],
  ['发到anna.b@example.com|', undefined],
  ['https://example.com/@anna|', undefined],
  ['@rep |', undefined],
  ['@rep\n|', undefined],
  ['|@rep', undefined],
  ['/comp|', { isSlashCommand: true, mentionStart: 0, query: 'comp' }],
  ['/compact @a|', undefined],
  ['|/', undefined],
  ['／comp|', { isSlashCommand: true, mentionStart: 0, query: 'comp' }],
  ['/Users/li/报告.md总结一下|', undefined],
  ['/Users/li/报告.md和@周报|', { isSlashCommand: false, mentionStart: 16, query: '周报' }],
  ['//|', undefined],
])('in "%s" the caret stands in a mention or not', (text, trigger) => {
  const caret = text.indexOf('|');
  expect(findTrigger(text.replace('|', ''), caret)).toEqual(trigger);
});
