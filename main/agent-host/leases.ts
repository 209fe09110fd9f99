/*
 * Ties windows to agent servers and replaces a server that has exited. A window that asks for its
 * address or key first waits for a start in progress; if its lease has exited, a new lease takes
 * over the windows of the old one. Two pieces of shared state steer this: `cleanedUp` lets the
 * cleanup run once, and an empty `windowIds` tells a running restart that nobody wants the server.
 * Quitting cuts the pauses short and drops the windows, so that no retry follows.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { backendLostMessage } from '../../shared/backendLost.ts';
import type { AcpConnectionInfo } from '../../shared/bridge.ts';
import { mainLog } from '../lib/log.ts';
import { SingleFlight } from '../lib/singleFlight.ts';
import type { AgentServerHandle } from './agentServer.ts';
import type { ServerLog } from './watchedServer.ts';

/**
 * One entry for each attempt, as the wait before it in milliseconds. The first attempt comes at
 * once, and a round that fails throughout waits 7.5 seconds in all.
 */
const backendRestartDelays = [0, 500, 1000, 2000, 4000] as const;

export type StartAgentServer = () => Promise<AgentServerHandle>;

/** A claim on one agent server, shared by the windows that talk to it. */
export interface BackendLease {
  readonly acpUrl: string;
  /** False for an external agent server, which is never stopped or restarted from here. */
  readonly isManagedBackend: boolean;
  readonly secretKey: string;
  readonly cleanup: () => Promise<void>;
  /**
   * The reverse of the manager's map from windows to leases, so the two must be changed together.
   */
  readonly windowIds: Set<number>;
  /**
   * Set before the cleanup begins, so it says that cleanup was started, not that it has finished.
   */
  cleanedUp: boolean;
  exited: boolean;
  exitCode: number | null;
  exitSignal: string | null;
  /**
   * Absent on an external lease, which therefore cannot be replaced.
   */
  readonly restart?: StartAgentServer;
}

/** Knows which window talks to which agent server, and ends a server with its last window. */
export class BackendLeaseManager {
  readonly #log: Pick<ServerLog, 'error'>;
  readonly #leasesByWindowId = new Map<number, BackendLease>();
  /** Windows whose agent server is still starting. */
  readonly #expected = new Map<number, Promise<unknown>>();
  readonly #restarts = new SingleFlight<BackendLease, BackendLease>();
  /**
   * Aborted once and never renewed: after that, each pause ends immediately.
   */
  readonly #quitting = new AbortController();

  constructor(log: Pick<ServerLog, 'error'>) {
    this.#log = log;
  }

  create(handle: AgentServerHandle, secretKey: string, restart: StartAgentServer): BackendLease {
    const lease: BackendLease = {
      acpUrl: handle.acpUrl,
      isManagedBackend: true,
      secretKey,
      cleanup: () => handle.cleanup(),
      windowIds: new Set(),
      cleanedUp: false,
      exited: false,
      exitCode: null,
      exitSignal: null,
      restart,
    };
    // The listener is added before the check below, so an exit is either reported to it or already
    // visible in the handle.
    handle.process.once('exit', (code, signal) => this.#noteExit(lease, code, signal));
    if (handle.hasExited()) {
      const { code, signal } = handle.getExitDetails();
      Object.assign(lease, { exited: true, exitCode: code, exitSignal: signal });
    }
    return lease;
  }

  #noteExit(lease: BackendLease, code: number | null, signal: string | null): void {
    // Read before the assignment, which sets the flag in any case. An exit found at creation is
    // not logged again when its event arrives.
    const known = lease.exited;
    Object.assign(lease, { exited: true, exitCode: code, exitSignal: signal });
    // After a cleanup the exit is expected and no error.
    if (known || lease.cleanedUp) return;
    const windowIds = [...lease.windowIds];
    this.#log.error('Nimbrel ACP server exited unexpectedly', { code, signal, windowIds });
  }

  createExternal(acpUrl: string, secretKey: string, cleanup: () => Promise<void>): BackendLease {
    return {
      acpUrl,
      isManagedBackend: false,
      secretKey,
      cleanup,
      windowIds: new Set(),
      cleanedUp: false,
      exited: false,
      exitCode: null,
      exitSignal: null,
    };
  }

  get(windowId: number): BackendLease | null {
    return this.#leasesByWindowId.get(windowId) ?? null;
  }

  async whenStarted(windowId: number): Promise<BackendLease | null> {
    // Waits for nothing when no start is expected. The stored promise does not reject, because a
    // failed start is turned into a plain end.
    await this.#expected.get(windowId);
    return this.get(windowId);
  }

  attachWindow(windowId: number, lease: BackendLease): void {
    // A previous lease keeps the window in its set. Code that goes through such a set therefore
    // compares with the map first, so that a window that has moved on is left alone.
    lease.windowIds.add(windowId);
    this.#leasesByWindowId.set(windowId, lease);
  }

  /** The window gets its lease before `starting` ends; until then whoever asks for it waits. */
  expectLease(windowId: number, starting: Promise<void>): void {
    const forget = () => this.#expected.delete(windowId);
    // Forgets the start on failure as well; the window then simply has no lease.
    this.#expected.set(windowId, starting.then(forget, forget));
  }

  async releaseWindow(windowId: number): Promise<void> {
    const lease = this.get(windowId);
    this.#leasesByWindowId.delete(windowId);
    if (!lease) return;
    lease.windowIds.delete(windowId);
    // Does nothing more for a lease in the middle of a restart, which is already marked as cleaned
    // up. There the emptied set is what stops the restart.
    if (lease.windowIds.size === 0) await this.cleanupLease(lease);
  }

  /** Where the window finds its agent; an agent server that is gone is started again first. */
  async ensureAcpConnectionInfo(windowId: number): Promise<AcpConnectionInfo | null> {
    const lease = await this.#livingLease(windowId);
    return lease && { acpUrl: lease.acpUrl, isManagedBackend: lease.isManagedBackend };
  }

  async ensureSecretKey(windowId: number): Promise<string | null> {
    return (await this.#livingLease(windowId))?.secretKey ?? null;
  }

  async #livingLease(windowId: number): Promise<BackendLease | null> {
    const held = await this.whenStarted(windowId);
    if (!held) return null;
    const lease = held.exited ? await this.restartLease(held) : held;
    // The window may have closed or changed its lease during the restart, and must not be given a
    // server that it no longer holds.
    return this.get(windowId) === lease ? lease : null;
  }

  /** One restart at a time for each lease; all its windows get the same new server. */
  restartLease(lease: BackendLease): Promise<BackendLease> {
    return this.#restarts.run(lease, () => this.#replace(lease));
  }

  async #replace(lease: BackendLease): Promise<BackendLease> {
    // A later round after failed restarts comes here with the same lease and must not clean up
    // twice.
    if (!lease.cleanedUp) {
      lease.cleanedUp = true;
      // The old server is gone anyway, so a failed cleanup is logged and does not prevent the new
      // start.
      await lease.cleanup().catch((error: unknown) => {
        this.#log.error('Failed to cleanup exited nimbrel serve backend:', error);
      });
    }
    const { restart } = lease;
    if (!restart) throw new Error(backendLostMessage);
    // Keeps the secret and the start function, so the windows' key stays valid and the new server
    // can be replaced in turn.
    const replacement = this.create(
      await this.#startAgain(lease, restart),
      lease.secretKey,
      restart,
    );
    // Windows stay with the old lease until the new server runs. If 1 and 2 held it and 1 closed
    // meanwhile, only 2 moves over.
    for (const windowId of lease.windowIds) {
      if (this.get(windowId) === lease) this.attachWindow(windowId, replacement);
    }
    lease.windowIds.clear();
    // All windows closed while the server was starting, so no later release would ever end it.
    if (replacement.windowIds.size === 0) await this.cleanupLease(replacement);
    return replacement;
  }

  async #startAgain(lease: BackendLease, restart: StartAgentServer): Promise<AgentServerHandle> {
    const total = backendRestartDelays.length;
    let cause: unknown;
    for (const [index, delay] of backendRestartDelays.entries()) {
      if (delay > 0) await this.#pause(delay);
      // Checked after the pause, since the last window may close during it. This also ends the
      // round on quitting.
      if (lease.windowIds.size === 0) throw new Error(backendLostMessage);
      try {
        return await restart();
      } catch (error) {
        // Only the last failure becomes the cause of the final error; the earlier ones are in the
        // log.
        cause = error;
        this.#log.error(`Orvane backend restart ${index + 1}/${total} failed`, error);
      }
    }
    throw new Error(backendLostMessage, { cause });
  }

  /** Ends early when the program quits; the caller then finds no window left. */
  async #pause(delay: number): Promise<void> {
    // An abort makes the sleep reject, which is swallowed here because the caller checks the
    // windows itself.
    await sleep(delay, undefined, { signal: this.#quitting.signal }).catch(() => {});
  }

  async cleanupLease(lease: BackendLease): Promise<void> {
    if (lease.cleanedUp) return;
    // No await comes between the check and this mark, so two callers at once cannot both run the
    // cleanup.
    lease.cleanedUp = true;
    // Done before the wait, so that nobody is handed the address of a server that is being
    // stopped.
    this.#dropWindows(lease);
    await lease.cleanup().catch((error: unknown) => {
      this.#log.error('Failed to cleanup nimbrel serve backend:', error);
    });
  }

  #dropWindows(lease: BackendLease): void {
    for (const windowId of lease.windowIds) {
      if (this.get(windowId) === lease) this.#leasesByWindowId.delete(windowId);
    }
    lease.windowIds.clear();
  }

  uniqueLeases(): BackendLease[] {
    // Windows that share a server appear in the map with the same lease, which must count once.
    return [...new Set(this.#leasesByWindowId.values())];
  }

  activeLeaseCount(): number {
    return this.uniqueLeases().length;
  }

  /** Called on quitting: a lease that is just being restarted gets no new server either. */
  async cleanupAll(): Promise<void> {
    this.#quitting.abort();
    const leases = this.uniqueLeases();
    // A lease already cleaned up but still in the map is being restarted or has failed to restart.
    // `cleanupLease` would return early and keep its windows, so they are dropped here, and a
    // restart under way finds none left.
    for (const lease of leases.filter(({ cleanedUp }) => cleanedUp)) this.#dropWindows(lease);
    await Promise.all(leases.map((lease) => this.cleanupLease(lease)));
  }
}

export const backendLeases = new BackendLeaseManager(mainLog);
