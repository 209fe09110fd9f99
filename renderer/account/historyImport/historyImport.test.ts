/*
 * Drives a HistoryImport from scan to finish with the session importer mocked and the bridge's
 * scan, read and stop replaced by spies. Each test starts from an answered scan of four
 * candidates. One-time answers are then queued for the reads in candidate order, and the resulting
 * counts and calls are checked.
 */
import { bridge } from '../../../tests/window.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { acpImportSession } from '../../agent/session/sessions.ts';
import { chosenCount, describeSource, HistoryImport } from './historyImport.ts';

vi.mock('../../agent/session/sessions.ts', () => ({ acpImportSession: vi.fn() }));

const stop = vi.fn(async () => {});
const read = vi.fn(async (key: string): Promise<string | null> => key);
/**
 * Keys a and b belong to Codex, c and d to Tessary; Claude Code has earlier imports but nothing
 * waiting.
 */
const scan = vi.fn(async () => ({
  candidates: ['a', 'b', 'c', 'd'].map((key) => ({ source: key < 'c' ? 'Codex' : 'Tessary', key })),
  skipped: { Codex: 0, Tessary: 5, 'Claude Code': 2 },
  unavailable: ['Tessary'],
}));
const created = vi.fn();
window.addEventListener('session-created', created);

let flow: HistoryImport;
beforeEach(async () => {
  vi.clearAllMocks();
  bridge.historyMigration = { scan, read, stop };
  flow = new HistoryImport('lin');
  await flow.scan();
});

test('a source tells what it has, and counts only while it is chosen', () => {
  const state = flow.state.get();
  expect(['Codex', 'Tessary', 'Claude Code'].map((name) => describeSource(state, name))).toEqual([
    '2 条待迁移',
    '部分记录无法读取 · 已导入 5 条',
    '无新增 · 已导入 2 条',
  ]);
  // All sources start out chosen, so this takes Codex away and leaves Tessary's two candidates
  // plus zero for Claude Code.
  flow.toggle('Codex');
  expect(chosenCount(flow.state.get())).toBe(2);
});

test('a conversation that fails does not keep the next ones back', async () => {
  // In candidate order: a cannot be read, b is empty, c is read but its import is refused, and d
  // succeeds.
  read.mockRejectedValueOnce(new Error('文件正在变化，请稍后重试')).mockResolvedValueOnce(null);
  vi.mocked(acpImportSession).mockRejectedValueOnce(new Error('无法导入'));
  await flow.run();
  // The phase is finished by now, so the second run returns at once and adds neither an event nor
  // a stop.
  await flow.run();
  expect(flow.state.get()).toMatchObject({
    phase: 'finished',
    counts: { imported: 1, empty: 1, failed: 2 },
    wasStopped: false,
  });
  expect([created, stop].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

test('after a stop nothing more is read, and what was under way is not a failure', async () => {
  // Key a is imported; the stop arrives while b is being read, so c and d are not asked for.
  read.mockResolvedValueOnce('a').mockImplementationOnce(async () => {
    flow.stop();
    throw new Error('This operation was aborted');
  });
  await flow.run();
  expect(flow.state.get()).toMatchObject({
    phase: 'finished',
    counts: { imported: 1, empty: 0, failed: 0 },
    wasStopped: true,
  });
  expect(read).toHaveBeenCalledTimes(2);
});

test('a closed dialog does not end the search of the next one', async () => {
  read.mockImplementationOnce(async () => {
    flow.close();
    return 'a';
  });
  await flow.run();
  // The one call comes from close; run finds its ticket overtaken and leaves without calling stop
  // again.
  expect(stop).toHaveBeenCalledTimes(1);
});
