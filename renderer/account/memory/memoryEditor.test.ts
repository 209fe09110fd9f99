/*
 * Checks the memory editor against replaced bridge calls: late answers, double clicks and merging
 * with lines added elsewhere. The store belongs to the module and outlives each test, so each
 * begins with showMemories to empty the editor and choose a place.
 */
import { expect, test, vi } from 'vitest';
import { bridge } from '../../../tests/window.ts';
import type { MemoryEntry } from '../../../shared/account.ts';
import { editMemory, memoryEditor, openMemory, saveMemory, showMemories } from './memoryEditor.ts';

const personal = { category: '个人', content: '用中文' };
const ofProject = { category: '项目', content: '用 pnpm' };

test('a place never shows the entries or the typed text of another', async () => {
  // Held open so that the personal list arrives only after the project's list has been shown.
  const late = Promise.withResolvers<MemoryEntry[]>();
  bridge.orvaneListMemories = async (scope, folder) => {
    if (folder === '/b') throw new Error('项目记忆目录不可用');
    return scope === 'personal' ? late.promise : [ofProject];
  };
  const overtaken = showMemories('personal');
  await showMemories('project', '/a');
  late.resolve([personal]);
  await overtaken;
  expect(memoryEditor.get().entries).toEqual([ofProject]);

  // Typed text that has to be gone after the move to /b, even though loading that place fails.
  editMemory(ofProject);
  await showMemories('project', '/b');
  expect(memoryEditor.get()).toMatchObject({
    entries: null,
    category: '',
    content: '',
    isLoading: false,
  });
});

test('a double click saves once, and a failure keeps what was typed', async () => {
  const save = vi.fn().mockRejectedValue(new Error('记忆分类或内容无效'));
  bridge.orvaneSaveMemory = save;
  bridge.orvaneListMemories = async () => [];
  await showMemories('project', '/a');
  editMemory({ category: ' a/b ', content: '文字' });
  // The first call sets isSaving before it waits for anything, so the second one already finds it
  // set.
  await Promise.all([saveMemory(), saveMemory()]);
  // The name is trimmed for saving, while the editor below keeps the spaces as typed.
  expect(save.mock.calls).toEqual([['a/b', '文字', 'project', '/a']]);
  expect(memoryEditor.get()).toMatchObject({ category: ' a/b ', content: '文字', isSaving: false });
});

test('what was added meanwhile stays when a category is saved, or written anew under its name', async () => {
  let stored = { category: '习惯', content: '用中文\n简短' };
  bridge.orvaneListMemories = async () => [stored];
  bridge.orvaneSaveMemory = async (category, content) => void (stored = { category, content });
  await showMemories('personal');
  openMemory(stored);
  editMemory({ content: '用中文\n详细' });
  // Another writer adds a third line after the editor was opened.
  stored = { ...stored, content: '用中文\n简短\n周五交周报' };
  await saveMemory();
  // The added line is in neither the opened nor the typed text and is appended. The line 简短 was
  // there at opening, so its removal holds.
  expect(stored.content).toBe('用中文\n详细\n周五交周报');
  expect(memoryEditor.get().content).toBe(stored.content);

  openMemory({ category: '', content: '' });
  editMemory({ category: '习惯', content: '喝茶' });
  await saveMemory();
  // The editor was opened blank, so all three stored lines count as added elsewhere and follow the
  // typed one.
  expect(stored.content).toBe('喝茶\n用中文\n详细\n周五交周报');
});
