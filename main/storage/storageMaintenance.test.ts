/*
 * Runs StorageMaintenance on a temporary folder of real files and on fake caches that are no more
 * than a number. Files are made with a chosen size and age, one or more operations run, and then
 * the report, the files left or the cache sizes are compared. The folder is made anew for each
 * test, so no files carry over.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CACHE_LIMIT_BYTES, StorageMaintenance } from './storageMaintenance.ts';

const MIB = 2 ** 20;
const AGENT_LOGS = 'agent/state/logs';

let folder = '';
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'storage-'))));
afterEach(() => rmSync(folder, { recursive: true }));

function writeAged(name: string, bytes: number, hours: number): void {
  const path = join(folder, name);
  const time = new Date(Date.now() - hours * 3_600_000);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  // Stretches the empty file to its size without writing content. The time is set last, as a
  // change of size would make the file new again.
  truncateSync(path, bytes);
  utimesSync(path, time, time);
}

const filesLeft = () =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
    .toSorted();

function cacheOf(bytes: number, bytesAfterClearing = 0) {
  const cache = {
    bytes,
    getCacheSize: async () => cache.bytes,
    clearCache: async () => void (cache.bytes = bytesAfterClearing),
  };
  return cache;
}

test('a clean-up frees what the scan has measured, and a scan behind it sees what is left', async () => {
  const kept = [
    `${AGENT_LOGS}/cli/2026-01-02/20260102_101010.log`,
    `${AGENT_LOGS}/notes.jsonl`,
    'logs/main.log',
  ];
  writeAged(kept[0]!, 1, 20);
  for (const name of kept.slice(1)) writeAged(name, 1, 300);
  writeAged('logs/startup/orvane-service-startup-2026-01-01T10-10-10.000Z-7.json', 10, 30);
  writeAged(`${AGENT_LOGS}/llm_request.3.jsonl`, 20, 30);
  writeAged(`${AGENT_LOGS}/cli/2026-01-01/20260101_101010.log`, 40, 30);
  // This cache fails when asked for its size and is the one counted as unavailable; the size of -1
  // counts as 0.
  const broken = { ...cacheOf(0), getCacheSize: () => Promise.reject(new Error('gone')) };
  const storage = new StorageMaintenance(folder, new Set([cacheOf(900, 100), broken, cacheOf(-1)]));

  // All three are started at once and rely on running in turn. Released is 900 - 100 = 800 from
  // the cache plus 10 + 20 + 40 = 70 from the logs.
  expect(await Promise.all([storage.inspect(), storage.clear(), storage.inspect()])).toEqual([
    { cacheBytes: 900, logBytes: 70, unavailable: 1 },
    { cacheBytes: 100, logBytes: 0, unavailable: 1, released: 870 },
    { cacheBytes: 100, logBytes: 0, unavailable: 1 },
  ]);
  expect(filesLeft()).toEqual(kept);
  expect(readdirSync(join(folder, AGENT_LOGS, 'cli'))).toEqual(['2026-01-02']);
});

test('no link is followed, be it a log, its folder or a folder above', async () => {
  // Old enough and rightly named to be swept, were they reached through one of the links below.
  const own = ['mine/20260101_101010.log', 'mine/startup/nimbrel-serve-startup-1.json'];
  for (const name of own) writeAged(name, 5, 300);
  mkdirSync(join(folder, AGENT_LOGS, 'cli'), { recursive: true });
  symlinkSync(join(folder, 'mine'), join(folder, 'logs'));
  symlinkSync(join(folder, 'mine'), join(folder, AGENT_LOGS, 'cli', '2026-01-01'));
  symlinkSync(join(folder, own[0]!), join(folder, AGENT_LOGS, 'llm_request.0.jsonl'));
  const report = await new StorageMaintenance(folder, new Set()).clear();
  expect(report).toEqual({ cacheBytes: 0, logBytes: 0, unavailable: 0, released: 0 });
  expect(filesLeft()).toEqual(expect.arrayContaining(own));
});

// 31 + 1 MiB fits the budget; with 33 MiB the older file goes, while today's stays although it is
// larger than what fitted before. The empty third file goes for its age of eight days alone.
test.each([
  { todayBytes: 31 * MIB, left: [0, 1] },
  { todayBytes: 33 * MIB, left: [0] },
])('by itself it keeps a week of logs within the budget: %j', async ({ todayBytes, left }) => {
  const name = (number: number) => `${AGENT_LOGS}/llm_request.${number}.jsonl`;
  writeAged(name(0), todayBytes, 2);
  writeAged(name(1), MIB, 3 * 24);
  writeAged(name(2), 0, 8 * 24);
  // A cache of exactly the limit stays; one byte more gets it cleared.
  const caches = [cacheOf(CACHE_LIMIT_BYTES), cacheOf(CACHE_LIMIT_BYTES + 1)];
  await new StorageMaintenance(folder, new Set(caches)).maintain();
  expect(filesLeft()).toEqual(left.map(name));
  expect(caches.map(({ bytes }) => bytes)).toEqual([CACHE_LIMIT_BYTES, 0]);
});

// Of the removed entries only `v1.2.3` counts as a version. A negative or fractional `compacted`
// becomes 0, whereas a `removed` that is no list, or a note of more than 65,536 characters, yields
// no summary at all.
test.each([
  [
    { removed: ['v1.2.3', 'v1.2', 4], skipped: ['a'], compacted: 7 },
    { versions: 1, skipped: 1, compacted: 7 },
  ],
  [
    { removed: [], skipped: [], compacted: -5 },
    { versions: 0, skipped: 0, compacted: 0 },
  ],
  [
    { removed: [], skipped: [], compacted: 1.5 },
    { versions: 0, skipped: 0, compacted: 0 },
  ],
  [{ removed: 'v1.2.3', skipped: [] }, undefined],
  [{ removed: [], skipped: ['x'.repeat(65_536)] }, undefined],
])('the note of the update script is read with care (%#)', async (note, summary) => {
  writeFileSync(join(folder, 'cleanup.log'), JSON.stringify(note));
  const { maintenance } = await new StorageMaintenance(folder, new Set(), folder).inspect();
  expect(maintenance).toEqual(summary && { ...summary, time: expect.any(Number) });
});
