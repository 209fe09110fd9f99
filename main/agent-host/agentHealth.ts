/*
 * Waits for a freshly started agent server to answer and puts failures into words.
 * waitForAgentHealth repeats the probe it is given until one succeeds, the process or its error
 * output rules success out, or the time is up, and reports its progress through onEvent.
 * probePlainStatus is such a probe for plain HTTP. The describe functions turn a probe's reason or
 * the way the process ended into text for the user.
 */
import type { ProbeResult } from './certificatePins.ts';
import type { EventDetails } from './startupDiagnostics.ts';

export interface ExitDetails {
  /**
   * Null when a signal ended the process; describeAgentExit then names the signal instead.
   */
  code: number | null;
  signal: string | null;
}

const HEALTH_LIMIT_MS = 30_000;
const HEALTH_STEP_MS = 100;
const PLAIN_PROBE_LIMIT_MS = 1_000;

export interface HealthCheck {
  /**
   * Only passed along in the events; whether the server is healthy is up to probe.
   */
  healthUrl: string;
  probe: () => Promise<ProbeResult>;
  /** Waits before the next attempt, for the given time at most. */
  pause: (limitMs: number) => Promise<void>;
  onEvent: (name: string, details: EventDetails) => void;
}

/** Asks until the server is healthy; false as soon as it cannot become so any more. */
export async function waitForAgentHealth(
  statusUrl: string,
  errorLog: readonly string[],
  isUnavailable: () => boolean,
  { healthUrl, probe, pause, onEvent }: HealthCheck,
): Promise<boolean> {
  const transport = statusUrl.startsWith('https:') ? 'https' : 'plain-http';
  const target = {
    transport,
    method: 'GET',
    path: '/status',
    url: statusUrl,
    statusUrl,
    healthUrl,
  };
  const timeoutMs = HEALTH_LIMIT_MS;
  onEvent('healthcheck_start', { ...target, timeoutMs, intervalMs: HEALTH_STEP_MS });
  // performance.now() does not jump when the system clock is set. The deadline is checked between
  // attempts, so a probe under way may run a little past it.
  const deadline = performance.now() + HEALTH_LIMIT_MS;
  let lastReason = '';
  for (let attempt = 1; performance.now() < deadline; attempt += 1) {
    // Looked at again before every probe: errorLog is the caller's array, and lines added to it
    // while this waits count from the next attempt on.
    const hopeless = isUnavailable()
      ? 'process_unavailable'
      : errorLog.some(isFatalStderrLine) && 'fatal_stderr';
    if (hopeless) {
      onEvent('healthcheck_fatal_error', { ...target, attempt, reason: hopeless });
      return false;
    }
    const result = await probe();
    if (result.ok) {
      onEvent('healthcheck_success', { ...target, attempt });
      return true;
    }
    const { reason } = result;
    // Only a change of reason is reported. At one attempt every 100 ms, a server that starts
    // slowly would otherwise fill the log with equal lines.
    if (reason !== lastReason) onEvent('healthcheck_retry', { attempt, reason });
    lastReason = reason;
    // Waiting cannot mend a wrong certificate, whereas other reasons may pass while the server
    // starts.
    if (isWrongCertificate(reason)) {
      onEvent('healthcheck_fatal_error', { attempt, reason });
      return false;
    }
    await pause(HEALTH_STEP_MS);
  }
  onEvent('healthcheck_timeout', { ...target, timeoutMs, reason: lastReason });
  return false;
}

function isWrongCertificate(reason: string): boolean {
  return reason === 'certificate_mismatch' || reason === 'invalid_certificate_fingerprint';
}

export function isFatalStderrLine(line: string): boolean {
  // The first pattern matches what Rust prints on a panic and minds the letter case; the second
  // does not, so "Fatal error" counts too.
  return /panicked at|RUST_BACKTRACE/.test(line) || /fatal error/i.test(line);
}

export async function probePlainStatus(statusUrl: string): Promise<ProbeResult> {
  try {
    const answer = await fetch(statusUrl, { signal: AbortSignal.timeout(PLAIN_PROBE_LIMIT_MS) });
    // Only the status matters; cancelling the unread body frees the connection for this probe's
    // many successors.
    await answer.body?.cancel();
    return answer.ok ? { ok: true } : { ok: false, reason: 'request_failed' };
  } catch {
    // A refused connection and a timeout read the same as a bad status: not ready yet, try again.
    return { ok: false, reason: 'request_failed' };
  }
}

export function describeFailedProbe(reason: string | null): string {
  if (!reason) return '';
  if (isWrongCertificate(reason)) return '本地服务证书指纹校验失败。';
  if (reason === 'waiting_for_certificate') return '等待本地服务证书超时。';
  return `连接本地服务超时（${reason}）。`;
}

/** Windows ends a program with this code when one of its libraries is missing. */
const LIBRARY_MISSING = 0xc0000135;

export function describeAgentExit({ code, signal }: ExitDetails): string {
  if (code === null) return signal ? `退出信号 ${signal}` : '';
  // Windows codes can arrive as negative numbers. The shift makes them unsigned: -1073741515
  // becomes 3221225781, which is 0xC0000135 and so equals LIBRARY_MISSING.
  const status = code >>> 0;
  const text =
    status === LIBRARY_MISSING
      ? '本地服务缺少必要组件。请使用最新完整安装包覆盖安装。'
      : '本地服务已退出。';
  return `${text} 错误码 0x${status.toString(16).toUpperCase().padStart(8, '0')}`;
}
