/*
 * Finds conversations of other programs through the desktop bridge and imports the chosen ones one
 * by one, publishing every step in a store. A scan must have answered before run does anything;
 * toggle decides which sources it takes. The tickets of latestOnly are shared by scan, run and
 * close, so a later call makes the answer of an earlier one void. A separate stop flag ends the
 * loop between conversations and tells an interrupted read from a failed one.
 */
import type { HistoryScanResult } from '../../../shared/maintenance.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { acpImportSession } from '../../agent/session/sessions.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';

/** They are shown in this order. */
export const historyImportSources = ['Codex', 'Tessary', 'Claude Code'] as const;

interface ImportCounts {
  imported: number;
  /** Conversations in which nobody had said anything. */
  empty: number;
  failed: number;
}

type ImportPhase = 'scanning' | 'scan failed' | 'scanned' | 'importing' | 'stopping' | 'finished';

export interface HistoryImportState {
  phase: ImportPhase;
  /** Null until the scan has answered. */
  scan: HistoryScanResult | null;
  /** How many conversations of each source can be imported. */
  found: Readonly<Record<string, number>>;
  /**
   * A new scan leaves this as it is, so the user's choice outlasts a retry.
   */
  selected: readonly string[];
  counts: ImportCounts;
  wasStopped: boolean;
}

/**
 * Shared as the starting value, so it must not be mutated; run builds a new object for each
 * outcome.
 */
const nothingDone: ImportCounts = { imported: 0, empty: 0, failed: 0 };

export const isImporting = ({ phase }: HistoryImportState): boolean =>
  phase === 'importing' || phase === 'stopping';

/**
 * A source without candidates has no key in found and adds zero: with Codex 2 and Tessary 2,
 * choosing all three sources gives 4.
 */
export const chosenCount = ({ found, selected }: HistoryImportState): number =>
  selected.reduce((sum, source) => sum + (found[source] ?? 0), 0);

export const processedCount = ({ counts }: HistoryImportState): number =>
  counts.imported + counts.empty + counts.failed;

/**
 * Later cases override earlier ones, so an unreadable source shows that text even when it has
 * candidates waiting. The number of earlier imports is appended in each case, unless it is zero.
 */
export function describeSource({ scan, found }: HistoryImportState, source: string): string {
  const earlier = scan?.skipped[source] ?? 0;
  let text = earlier > 0 ? '无新增' : '未检测到本地记录';
  if (found[source]) text = `${found[source]} 条待迁移`;
  if (scan?.unavailable.includes(source)) text = '部分记录无法读取';
  return earlier > 0 ? `${text} · 已导入 ${earlier} 条` : text;
}

function countSources({ candidates }: HistoryScanResult): Record<string, number> {
  const found: Record<string, number> = {};
  for (const { source } of candidates) found[source] = (found[source] ?? 0) + 1;
  return found;
}

/** The core forgets what it has found; a window without an answer loses nothing. */
const forgetScan = () => void desktopBridge.historyMigration.stop().catch(() => undefined);

/** Brings the conversations of other programs over, for as long as its dialog is open. */
export class HistoryImport {
  readonly state = createStore<HistoryImportState>({
    phase: 'scanning',
    scan: null,
    found: {},
    selected: historyImportSources,
    counts: nothingDone,
    wasStopped: false,
  });
  readonly #username: string;
  readonly #ask = latestOnly();
  /**
   * Kept outside the state because #import has to look at it again after each wait, whatever phase
   * is shown.
   */
  #isStopped = false;

  constructor(username: string) {
    this.#username = username;
  }

  #change(part: Partial<HistoryImportState>): void {
    this.state.set({ ...this.state.get(), ...part });
  }

  readonly scan = async (): Promise<void> => {
    // Taken before the request, so that a second scan or a close turns the answer of this one
    // away.
    const isLatest = this.#ask();
    this.#isStopped = false;
    this.#change({
      phase: 'scanning',
      scan: null,
      found: {},
      counts: nothingDone,
      wasStopped: false,
    });
    try {
      const scan = await desktopBridge.historyMigration.scan(this.#username);
      if (isLatest()) this.#change({ phase: 'scanned', scan, found: countSources(scan) });
    } catch {
      if (isLatest()) this.#change({ phase: 'scan failed' });
    }
  };

  toggle(source: string): void {
    const { selected } = this.state.get();
    const others = selected.filter((other) => other !== source);
    // A shorter list means the source was chosen and is now removed; otherwise it goes to the end.
    // The order here does not affect the import, which follows the candidates.
    this.#change({ selected: others.length < selected.length ? others : [...others, source] });
  }

  /** Imports one conversation and tells how it went; nothing when the user has stopped meanwhile. */
  async #import(key: string): Promise<keyof ImportCounts | undefined> {
    try {
      const text = await desktopBridge.historyMigration.read(key);
      // A stop during the read discards the text. Once acpImportSession has begun it is not
      // interrupted, and if it succeeds the conversation still counts as imported.
      if (this.#isStopped) return undefined;
      if (text === null) return 'empty';
      await acpImportSession(text);
      return 'imported';
    } catch {
      // Stopping can make the pending read reject, which must not be counted as a failure.
      return this.#isStopped ? undefined : 'failed';
    }
  }

  readonly run = async (): Promise<void> => {
    const { phase, scan, selected } = this.state.get();
    const chosen = scan?.candidates.filter(({ source }) => selected.includes(source)) ?? [];
    // The phase is what keeps a second click from importing twice: it is no longer 'scanned' once
    // the first run has begun, and after the end a new scan is needed.
    if (phase !== 'scanned' || chosen.length === 0) return;
    const isLatest = this.#ask();
    this.#change({ phase: 'importing' });
    let counts = nothingDone;
    for (const { key } of chosen) {
      const outcome = this.#isStopped ? undefined : await this.#import(key);
      if (!outcome) break;
      // A copy with one count raised, for instance imported 1 and failed 0 to imported 1 and
      // failed 1.
      counts = { ...counts, [outcome]: counts[outcome] + 1 };
      this.#change({ counts });
    }
    // Sent before the ticket is checked, so that sessions imported before the dialog closed are
    // announced too.
    if (counts.imported > 0) sendAppEvent(appEvents.SESSION_CREATED);
    // A dialog that has closed meanwhile has told the core, which may serve the next one by now.
    if (!isLatest()) return;
    this.#change({ phase: 'finished', wasStopped: this.#isStopped });
    forgetScan();
  };

  readonly stop = (): void => {
    // Set before the core is told, so that a read which breaks off because of it already finds the
    // flag.
    this.#isStopped = true;
    // Still counts as importing; run moves on to 'finished' when the conversation under way has
    // ended.
    this.#change({ phase: 'stopping' });
    forgetScan();
  };

  readonly close = (): void => {
    // The new ticket is not used itself; taking it makes those of a running scan or import
    // outdated.
    this.#ask();
    this.#isStopped = true;
    forgetScan();
  };
}
