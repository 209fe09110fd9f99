/** `ready`: a newer version starts with the next start; `rollback`: the last one was undone. */
export interface UpdateCheckResult {
  state: 'ready' | 'current' | 'rollback' | 'unavailable';
  version: string;
}

export interface ReleaseUpdateState {
  updateAvailable: boolean;
  latestVersion?: string;
}

export interface UpdaterEvent {
  event: string;
  data?: unknown;
}

export interface CleanupSummary {
  compacted: number;
  versions: number;
  skipped: number;
  time: number;
}

export interface StorageReport {
  cacheBytes: number;
  logBytes: number;
  /** How many things could not be read or deleted. */
  unavailable: number;
  released?: number;
  maintenance?: CleanupSummary;
}

export interface HistoryScanResult {
  candidates: { source: string; key: string }[];
  /** For each source, how many sessions had been imported before. */
  skipped: Record<string, number>;
  unavailable: string[];
}
