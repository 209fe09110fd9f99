/*
 * Runs describeHistory on a custom group, an empty group and the no-project group, then checks the
 * names, the masked titles and the order of the result.
 */
import { expect, test } from 'vitest';
import { describeHistory } from './historySync.ts';

const session = (name: string, updatedAt = '2026-01-02T00:00:00Z') => ({
  id: name,
  name,
  workingDir: '',
  updatedAt,
  createdAt: updatedAt,
  messageCount: 1,
});

test('the phone gets names and times, never a path', () => {
  const group = { pinned: false, isCustom: true };
  const { groups, items } = describeHistory([
    { ...group, id: 'custom:1', label: 'a/b', sessions: [session('修复 C:\\work\\app.py 的报错')] },
    { ...group, id: '/empty', label: '\u200B', sessions: [] },
    {
      ...group,
      id: ':no-project',
      label: '无项目',
      sessions: [
        session('看 \\\\server\\share\\a.xlsx', '2026-01-03T00:00:00Z'),
        session('一 / 二', 'never'),
        session(' \u0007 ', 'never'),
      ],
    },
  ]);
  expect(groups).toEqual(['b', '未命名项目']);
  // Newest comes first; an unreadable date such as 'never' gives 0 and goes last. The lone slash
  // in '一 / 二' stays, as PATHS needs a character right after it.
  expect(items).toEqual([
    { group: -1, title: '看 …', time: 1_767_398_400 },
    { group: 0, title: '修复 … 的报错', time: 1_767_312_000 },
    { group: -1, title: '一 / 二', time: 0 },
    { group: -1, title: '未命名任务', time: 0 },
  ]);
});
