/*
 * Checks how an imported Markdown file becomes a named skill, which files are refused, and how
 * skills are kept for each account. The storage tests go through `localStorage`, which is emptied
 * before each test.
 */
import '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import { parseSkillMarkdown, readPromptSkills, writePromptSkills } from './promptSkills.ts';

beforeEach(() => localStorage.clear());

// The second case has an empty `name:`, so the heading is used. In the third the block stands at
// the end, where it is ordinary text, and the file name is what remains.
test.each([
  ['a quoted name before the text', 'a.MD', '\uFEFF---\r\nname: "周报"\r\n---\r\n正文\r\n', '周报'],
  ['the heading', 'a.md', '---\nname:\n---\n# 周报助手 \n正文', '周报助手'],
  ['the file', 'notes.md', '正文\n---\nname: x\n---', 'notes'],
])('a skill is named after %s', (_source, file, text, name) => {
  const skill = parseSkillMarkdown(file, text);
  expect([skill.name, skill.instructions.includes('\r')]).toEqual([name, false]);
  expect(skill.instructions).toMatch(/正文/);
});

const secrets = '凭据或特殊控制字符';
const size = '名称最多 64 字';
test.each([
  ['another kind of file', 'a.txt', '正文', secrets],
  ['a password', 'a.md', '登录用 password: hunter22', secrets],
  ['an access key', 'a.md', `key ${'AKIA'}IOSFODNN7EXAMPLE`, secrets],
  ['a private key', 'a.md', `${'-----BEGIN'} EC PRIVATE KEY-----`, secrets],
  ['a text that runs backwards', 'a.md', '正文\u202E', secrets],
  ['a text that is too long', 'a.md', 'x'.repeat(3_001), size],
  ['no text', 'a.md', '---\nname: x\n---\n', size],
])('%s is refused', (_case, file, text, reason) => {
  expect(() => parseSkillMarkdown(file, text)).toThrow(reason);
});

test('what only looks like a secret is accepted', () => {
  // Five characters after `password:` are one too few for the pattern, and the `sk-` in `task-`
  // does not begin a word. The whole is 15 + 1 + 28 + 1 + 2,955 = 3,000 characters, exactly the
  // longest text allowed.
  const text = `password: 12345\ntask-force-management-system\n${'x'.repeat(2_955)}`;
  expect(parseSkillMarkdown('a.md', text).instructions).toBe(text);
});

test('each account has its own skills, and a name only once', () => {
  writePromptSkills('lin', { name: 'a', instructions: '1' });
  writePromptSkills('lin', { name: 'b', instructions: '2' });
  expect(() => writePromptSkills('lin', { name: 'a', instructions: '3' })).toThrow('同名技能');
  writePromptSkills('lin', 'a');
  expect([readPromptSkills('lin'), readPromptSkills('wang')]).toEqual([
    [{ name: 'b', instructions: '2' }],
    [],
  ]);
});
