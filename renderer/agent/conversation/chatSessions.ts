import { applyDeferredModelSwitch, forgetModelSwitch } from './modelSwitches.ts';
import { isBusy } from './promptAttempts.ts';
import { type ChatSessionState, createSnapshot, createState } from './sessionState.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';

type SnapshotListener = (snapshot: AcpChatSessionSnapshot) => void;

/** More conversations than these are forgotten, the oldest first, when no view follows them. */
const MAX_UNSEEN = 10;

/** The agent sessions that this window shows, showed last or hears from, and who follows them. */
export class ChatSessions {
  readonly #states = new Map<string, ChatSessionState>();
  readonly #listeners = new Map<string, Set<SnapshotListener>>();
  readonly #deliveries: { sessionId: string; snapshot: AcpChatSessionSnapshot }[] = [];

  find(sessionId: string): ChatSessionState | undefined {
    return this.#states.get(sessionId);
  }

  /** Creates the state when the session is not known yet. */
  open(sessionId: string): ChatSessionState {
    let state = this.#states.get(sessionId);
    if (!state) {
      this.#forgetUnseen();
      state = createState();
      this.#states.set(sessionId, state);
    }
    return state;
  }

  delete(sessionId: string): void {
    this.#states.delete(sessionId);
    forgetModelSwitch(sessionId);
  }

  /** A later loading brings back what is forgotten here. */
  #forgetUnseen(): void {
    const unseen = [...this.#states].filter(
      ([id, state]) =>
        !this.#listeners.has(id) && !isBusy(state) && state.pendingUserInputRequestIds.size === 0,
    );
    for (const [id] of unseen.slice(0, -MAX_UNSEEN)) this.#states.delete(id);
  }

  /** Changes a session, known or not, and tells everybody who follows it. */
  change(sessionId: string, apply: (state: ChatSessionState) => void): AcpChatSessionSnapshot {
    const state = this.open(sessionId);
    apply(state);
    return this.publish(sessionId, state);
  }

  publish(sessionId: string, state: ChatSessionState): AcpChatSessionSnapshot {
    const snapshot = createSnapshot(state);
    state.lastSnapshot = snapshot;
    applyDeferredModelSwitch(sessionId, snapshot);
    if (this.#listeners.has(sessionId)) this.#deliver(sessionId, snapshot);
    return snapshot;
  }

  #deliver(sessionId: string, snapshot: AcpChatSessionSnapshot): void {
    this.#deliveries.push({ sessionId, snapshot });
    // A listener changed the state: everybody gets the older snapshot before the newer one.
    if (this.#deliveries.length > 1) return;
    for (const next of this.#deliveries) {
      for (const listener of this.#listeners.get(next.sessionId) ?? []) {
        try {
          listener(next.snapshot);
        } catch (error) {
          console.error('A listener of the chat session store failed:', error);
        }
      }
    }
    this.#deliveries.length = 0;
  }

  getSnapshot(sessionId: string): AcpChatSessionSnapshot | undefined {
    return this.#states.get(sessionId)?.lastSnapshot;
  }

  subscribe(sessionId: string, listener: SnapshotListener): () => void {
    const known = this.#listeners.get(sessionId) ?? new Set();
    // An entry of its own for each call: one listener may subscribe twice.
    const entry: SnapshotListener = (snapshot) => listener(snapshot);
    this.#listeners.set(sessionId, known.add(entry));
    return () => {
      known.delete(entry);
      if (known.size === 0 && this.#listeners.get(sessionId) === known) {
        this.#listeners.delete(sessionId);
      }
    };
  }
}
