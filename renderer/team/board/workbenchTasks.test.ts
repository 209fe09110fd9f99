/*
 * Pins down the life of a task: which stored lists can be read, which status each action or edit
 * leads to, how versions are kept, and what the prompt for a chat contains. Each case spreads its
 * own fields over one shared draft task.
 */
import { expect, test } from 'vitest';
import {
  applyTaskAction,
  buildTaskPrompt,
  editTask,
  parseWorkbenchTasks,
  restoreVersion,
  type WorkbenchTask,
} from './workbenchTasks.ts';

const task: WorkbenchTask = {
  id: 't1',
  title: '春季上新',
  brief: '写给上班族',
  role: 'xiaohongshu',
  status: 'draft',
  draft: '第一稿',
  review: '',
  scheduled: '',
};
/**
 * The text doubles as the id, so the expected versions can be written as plain texts.
 */
const kept = (...texts: string[]) => texts.map((text) => ({ id: text, at: '', text }));
const textsOf = ({ versions = [] }: WorkbenchTask) => versions.map(({ text }) => text);

// One bad entry makes the whole list unreadable, even beside a good one. The role "toString" is a
// name that every plain object inherits, so a bare `in` check would let it through.
test.each<[string, unknown[]]>([
  ['no list', [task]],
  ['an unknown role', [task, { ...task, role: 'toString' }]],
  ['an unknown status', [{ ...task, status: 'done' }]],
  ['a number for a text', [{ ...task, scheduled: 5 }]],
  ['nothing', [null]],
])('a stored list with %s cannot be read', (name, tasks) => {
  // Here the task itself is stored, without an array around it.
  const stored = name === 'no list' ? tasks[0] : tasks;
  expect(() => parseWorkbenchTasks(JSON.stringify(stored))).toThrow('无法读取已保存的任务');
});

// The last column holds the texts of the versions afterwards. Submitting adds the draft unless
// that exact text is kept already; a trailing space makes it a different one. An action that does
// not fit the status, a blank text or one that is too long leaves the status as it was.
test.each([
  ['submit', {}, 'review', ['第一稿']],
  ['submit', { status: 'revise', versions: kept('第一稿') }, 'review', ['第一稿']],
  ['submit', { versions: kept('第一稿 ') }, 'review', ['第一稿 ', '第一稿']],
  ['submit', { draft: ' \n' }, 'draft', []],
  ['submit', { draft: '字'.repeat(24_001) }, 'draft', []],
  ['submit', { status: 'approved' }, 'approved', []],
  ['return', { status: 'review', review: '太长' }, 'revise', []],
  ['return', { status: 'review', review: ' ' }, 'review', []],
  ['return', { status: 'review', review: '字'.repeat(4_001) }, 'review', []],
  ['approve', { status: 'review' }, 'approved', []],
  ['publish', { status: 'approved' }, 'published', []],
  ['publish', { status: 'review' }, 'review', []],
] as const)('%s on a task with %o makes it %s', (action, fields, status, versions) => {
  const after = applyTaskAction({ ...task, ...fields }, action);
  expect([after.status, textsOf(after)]).toEqual([status, versions]);
});

// Changing the content of an approved task takes its approval away, while changing the schedule
// does not. Review notes can be written during a review without ending it.
test.each([
  ['title', 'approved', 'draft'],
  ['draft', 'revise', 'revise'],
  ['draft', 'review', 'draft'],
  ['review', 'approved', 'draft'],
  ['review', 'review', 'review'],
  ['scheduled', 'approved', 'approved'],
  ['scheduled', 'published', 'published'],
] as const)('an edit of the %s of a task that is %s makes it %s', (field, status, next) => {
  const after = editTask({ ...task, status }, field, '新');
  expect(after).toEqual({ ...task, status: next, [field]: '新' });
});

test('a published task keeps its texts', () => {
  const published = { ...task, status: 'published' } as const;
  // toBe asks for the very same object, so a refused edit must not even make a copy.
  expect(editTask(published, 'draft', '新')).toBe(published);
  expect(restoreVersion(published, kept('旧')[0]!)).toBe(published);
});

test('restoring a version loses no draft', () => {
  const [first, second] = kept('一', '二');
  // The unsaved draft "三" is kept as a version before "一" replaces it. The second time "三" is
  // among the versions already and is not added twice.
  const restored = restoreVersion({ ...task, draft: '三', versions: [first!, second!] }, first!);
  expect([restored.draft, ...textsOf(restored)]).toEqual(['一', '一', '二', '三']);
  const again = restoreVersion({ ...restored, draft: '三' }, second!);
  expect([again.draft, ...textsOf(again)]).toEqual(['二', '一', '二', '三']);
});

test.each([
  ['storyboard', /\n\n从剧本场次和角色目的拆镜.*role 填 storyboard/],
  ['director', /\n\n先调用 orvane-knowledge 扩展的 search 工具/],
] as const)('the prompt for the %s has its method and the whole task', (role, method) => {
  const prompt = buildTaskPrompt({ ...task, role, draft: '第一行\n<第二行>' });
  expect(prompt).toMatch(method);
  // The task is written as JSON, so the line break in the draft appears as a backslash and an n.
  expect(prompt).toContain('\n  "当前草稿": "第一行\\n<第二行>",\n');
  // Blank lines divide the prompt into exactly six parts.
  expect(prompt.split('\n\n')).toHaveLength(6);
});
