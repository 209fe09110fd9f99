/*
 * Polls the export of a sub-agent's session and reports each reading through a callback. The next
 * read is planned only when the last has ended, so two of one follower never overlap. Polling uses
 * the job as it was passed in, so a job whose state changes has to be followed anew.
 */
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { acpExportSession } from '../../agent/session/sessions.ts';
import { isWorking } from './jobs.ts';
import { parseSubagentTranscript, type SubagentTranscript } from './subagentTranscript.ts';

const PAUSE_MS = 1_800;
const PAUSE_AFTER_FAILURE_MS = 3_000;
/**
 * Counts failures in a row, as a good reading starts again from 0. Three failures are retried; at
 * the fourth, 3 + 1 < 4 is false and reading ends.
 */
const MOST_FAILURES = 4;

/** A failed reading brings no transcript: the last one stays. */
export interface TranscriptReading {
  readonly transcript?: SubagentTranscript;
  readonly error: string;
}

/** Reads the sub-agent's session once, and on while it works. Returns the way to end that. */
export function followTranscript(
  parent: string,
  job: DelegationJob,
  show: (reading: TranscriptReading) => void,
): () => void {
  let isWanted = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function read(failures: number): Promise<void> {
    const transcript = await acpExportSession(job.id)
      .then((exported) => parseSubagentTranscript(exported, parent, job))
      .catch(() => undefined);
    // clearTimeout cannot stop an export that is already under way. Without this check its answer
    // would still be shown and would plan another read.
    if (!isWanted) return;
    if (transcript) {
      show({ transcript, error: '' });
      if (isWorking(job) && !transcript.delivery) timer = setTimeout(() => void read(0), PAUSE_MS);
    } else if (isWorking(job) && failures + 1 < MOST_FAILURES) {
      show({ error: '连接中断，正在重试…' });
      timer = setTimeout(() => void read(failures + 1), PAUSE_AFTER_FAILURE_MS);
    } else {
      show({ error: '暂时无法读取工作会话，点击右上角重试。' });
    }
  }

  void read(0);
  return () => {
    isWanted = false;
    clearTimeout(timer);
  };
}
