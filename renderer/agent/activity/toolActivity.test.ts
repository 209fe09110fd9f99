import { expect, test } from 'vitest';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { describeToolActivity, redactToolValue } from './toolActivity.ts';

test.each([
  ['developer__shell', { command: ' ls   -l\n' }, 'running', '正在运行 ls -l', 'command'],
  ['text_editor', { command: 'view', path: 'a.txt' }, 'success', '已读取 a.txt', 'read'],
  ['read_file', { path: 'Basic English.md' }, 'success', '已读取 Basic English.md', 'read'],
  ['text_editor', { command: 'insert', path: 'a.txt' }, 'success', '已编辑 a.txt', 'edit'],
  ['summon__delegate', { name: '小红' }, 'running', '小红 开始工作', 'delegated'],
  ['summon__delegate', {}, 'success', '子代理 已返回结果', 'delegated'],
  ['summon__delegate', { name: '小红' }, 'error', '子代理失败 小红', 'delegated'],
  ['memory__my_own_tool', { url: 'a.com' }, 'error', 'My Own Tool失败 a.com', ''],
  ['evil__read_file', { path: 'a.txt' }, 'success', 'evil · read_file a.txt', ''],
  ['developer__x__shell', { command: 'ls' }, 'error', 'developer__x · shell失败', ''],
  ['subrecipe__delete_file', {}, 'success', 'Delete File', ''],
  ['summon__load_skill', { name: 'pdf' }, 'success', '加载技能 pdf', ''],
  ['shell', { command: 'x'.repeat(111) }, 'success', `已运行 ${'x'.repeat(110)}…`, 'command'],
] as const)('%s %o %s reads "%s"', (name, args, status, label, category) => {
  const { label: shown, ...flags } = describeToolActivity(name, args, status);
  const set = Object.entries(flags).flatMap(([flag, isSet]) => (isSet ? [flag] : []));
  expect([shown, ...set]).toEqual(category ? [label, category] : [label]);
});

const SECRET = 'hunter2hunter2';
const KEY = ['-----BEGIN RSA PRIVATE KEY-----', SECRET, '-----END RSA PRIVATE KEY-----'];

test.each([
  [`curl -H "Authorization: Bearer ${SECRET}" a.com`, 'a.com'],
  [`Set-Cookie: id=${SECRET}; Path=/\nnext line`, 'next line'],
  [`export ACCESS_TOKEN='${SECRET} ${SECRET}' && ls`, '&& ls'],
  [`{"api_key": "a\\"${SECRET}"}`, '{"api_key'],
  [`password="${SECRET} ${SECRET}`, 'password'],
  [`git clone https://me:${SECRET}@example.com/x`, 'https://me:•••@example.com/x'],
  [`echo sk-${SECRET} AKIA${SECRET} ghp_${SECRET} > file`, '> file'],
  [`${KEY.join('\n')} tail`, 'tail'],
  [KEY.slice(0, 2).join('\n'), 'BEGIN RSA PRIVATE KEY'],
])('no secret is left in %s', (text, kept) => {
  const shown = [
    redactSecrets(text),
    redactToolValue('command', text),
    redactToolValue('arguments', { list: [{ command: text, clientSecret: SECRET }] }),
    describeToolActivity('shell', { command: text }, 'running').label,
  ];
  expect(shown.join()).not.toContain('hunter2');
  expect(shown[0]).toContain(kept);
});
