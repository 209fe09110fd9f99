/** Finds the conversations that other programs keep on this computer. Nothing of theirs is changed. */
import { createHash } from 'node:crypto';
import { readdirSync, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { openPlainFile } from '../../../agent-server/config/plainFile.ts';
import { databasePath } from '../../../agent-server/sessions/database.ts';
import type { HistoryScanResult } from '../../../shared/maintenance.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { queryDatabase, queryForeignDatabase } from './databases.ts';
import { isSubagentRecord, type HistorySource, parseLine } from './historyLines.ts';
import { plainStatus } from './plainStatus.ts';

/** Where to look, relative to the home folder, and how many levels of folders below. */
const places: { source: HistorySource; folder: string[]; depth: number }[] = [
  { source: 'Codex', folder: ['.codex', 'sessions'], depth: 3 },
  { source: 'Codex', folder: ['.codex', 'archived_sessions'], depth: 3 },
  { source: 'Tessary', folder: ['.tessary', 'projects'], depth: 1 },
  { source: 'Claude Code', folder: ['.claude', 'projects'], depth: 1 },
];

const EXTENSION = '.jsonl';
const FIRST_BYTES = 131_072;

export interface HistoryFile {
  key: string;
  source: HistorySource;
  path: string;
  modifiedNs: bigint;
  /** The title in the program's own database. */
  title: string;
}

export interface FoundHistory extends Pick<HistoryScanResult, 'skipped' | 'unavailable'> {
  /** Oldest first. */
  files: HistoryFile[];
}

export interface HistoryFolders {
  home: string;
  /** Where the agent keeps its sessions. */
  agentRoot: string;
  /** Copies lie here; the caller deletes it. */
  scratch: string;
}

/** Calls `report` for each folder that cannot be read, and goes on with the next. */
function* historyFiles(
  folder: string,
  depth: number,
  report: () => void,
): Generator<{ id: string; path: string }> {
  const entries = [];
  try {
    if (!plainStatus(folder)?.isDirectory()) return;
    entries.push(...readdirSync(folder, { withFileTypes: true }));
  } catch {
    return report();
  }
  for (const entry of entries) {
    const { name } = entry;
    const path = join(folder, name);
    if (entry.isDirectory()) {
      const isInner = name === 'subagents' || name === 'tool-results';
      if (depth > 0 && !isInner) yield* historyFiles(path, depth - 1, report);
    } else if (entry.isFile() && name.endsWith(EXTENSION) && !name.startsWith('agent-')) {
      yield { id: basename(name, EXTENSION), path };
    }
  }
}

/** The titles of the conversations that Tessary shows; nothing when it keeps no database. */
async function tessaryTitles(
  home: string,
  scratch: string,
): Promise<Map<string, string> | undefined> {
  const path = join(home, '.tessary', 'tessary.db');
  if (!plainStatus(path)) return undefined;
  const sql = 'SELECT id, user_id, custom_title, title FROM sessions WHERE deleted_at IS NULL';
  const rows = await queryForeignDatabase(path, sql, scratch);
  // Whose conversations belong to the user of this program cannot be told.
  if (new Set(rows.map((row) => row['user_id'])).size > 1) throw new Error('有多个用户的会话');
  return new Map(
    rows.map((row) => [String(row['id']), String(row['custom_title'] || row['title'] || '')]),
  );
}

function importedKeys(sessions: string): Set<unknown> {
  const rows = queryDatabase(
    sessions,
    `SELECT json_extract(extension_data, '$.orvane_history_source') AS key FROM sessions
    WHERE instr(extension_data, 'orvane_history_source') AND json_valid(extension_data)`,
  );
  return new Set(rows.map((row) => row['key']));
}

const historyKey = (source: HistorySource, id: string) =>
  createHash('sha256').update(`${source}\n${id}`).digest('hex');

/** The first line of a file tells whether another conversation started it. */
async function isSubagentFile(path: string): Promise<boolean> {
  try {
    const { file } = await openPlainFile(path, { allowHardLinks: true });
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(FIRST_BYTES), 0, FIRST_BYTES, 0);
      const [line = ''] = buffer.toString('utf8', 0, bytesRead).split('\n', 1);
      const record = parseLine(line);
      if (record !== undefined) return isObject(record) && isSubagentRecord(record);
      return /"source"\s*:\s*\{\s*"subagent"\s*:/.test(line);
    } finally {
      await file.close();
    }
  } catch {
    return false;
  }
}

export async function scanHistory({
  home: homeFolder,
  agentRoot,
  scratch,
}: HistoryFolders): Promise<FoundHistory> {
  const imported = importedKeys(databasePath(agentRoot));
  // The home folder itself may well be behind a link.
  const home = realpathSync.native(homeFolder);
  const seen = new Set<string>();
  const skipped: Record<HistorySource, number> = { Codex: 0, Tessary: 0, 'Claude Code': 0 };
  const unavailable = new Set<string>();
  const files: HistoryFile[] = [];

  for (const { source, folder, depth } of places) {
    const report = () => void unavailable.add(source);
    try {
      const titles = source === 'Tessary' ? await tessaryTitles(home, scratch) : undefined;
      for (const { id, path } of historyFiles(join(home, ...folder), depth, report)) {
        const key = historyKey(source, id);
        if ((titles && !titles.has(id)) || seen.has(key)) continue;
        seen.add(key);
        if (imported.has(key)) {
          skipped[source] += 1;
          continue;
        }
        const status = statusIfReadable(path);
        if (!status?.isFile() || status.size === 0n) continue;
        if (source === 'Codex' && (await isSubagentFile(path))) continue;
        const title = titles?.get(id) ?? '';
        files.push({ key, source, path, modifiedNs: status.mtimeNs, title });
      }
    } catch {
      report();
    }
  }
  files.sort((one, other) => Number(one.modifiedNs - other.modifiedNs));
  return { files, skipped, unavailable: [...unavailable] };
}

function statusIfReadable(path: string) {
  try {
    return plainStatus(path);
  } catch {
    return undefined;
  }
}
