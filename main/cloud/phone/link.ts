/*
 * Runs phone link operations so that those of one account and space never overlap. A `Link` is
 * made for one call, but its lane is shared through a map in this module, so separate calls with
 * the same scope queue up together. `inTurn` loads the stored state before the work starts;
 * `bound`, `save`, `asDevice` and `sharedSession` rely on that. After waiting for the service or
 * the user, the account is checked again before the result is used.
 */
import { dialog } from 'electron';
import { showRendererMessageBox } from '../../bridge/messageBoxes.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { SerialQueue } from '../../lib/serialQueue.ts';
import type { SessionCall } from '../workbench/calls.ts';
import {
  deleteMobileLinkState,
  type MobileLinkState,
  type MobileShare,
  readMobileLinkState,
  scopeOf,
  writeMobileLinkState,
} from './linkState.ts';
import { readShareContext, sha256, type ShareContext, ShareRequestError } from './shareChecks.ts';

/** The work of one account and space, one operation after the other. */
interface Lane {
  queue: SerialQueue;
  /**
   * Counts the running operation as well as those queued behind it.
   */
  waiting: number;
  /** The running operation waits for the user, who may take long. */
  isAsking: boolean;
}
const lanes = new Map<string, Lane>();

/**
 * Gives the same lane object for the same scope; a fresh one for each call would let operations
 * overlap.
 */
function laneOf(scope: string): Lane {
  const lane = lanes.get(scope) ?? { queue: new SerialQueue(), waiting: 0, isAsking: false };
  lanes.set(scope, lane);
  return lane;
}

/** One operation for one account and space, with what this computer knows of them. */
export class Link {
  readonly call: SessionCall;
  readonly spaceId: string | null;
  readonly scope: string;
  readonly #lane: Lane;
  state: MobileLinkState | undefined;

  constructor(call: SessionCall) {
    this.call = call;
    this.spaceId = call.profile.billing?.teamId ?? null;
    this.scope = scopeOf(call.owner, this.spaceId);
    this.#lane = laneOf(this.scope);
  }

  get payload(): JsonObject {
    return this.call.payload;
  }

  get isBusy(): boolean {
    return this.#lane.waiting > 0;
  }

  /** Runs when those before it are done, with what they have left. */
  async inTurn(run: () => Promise<unknown>): Promise<unknown> {
    // Refuses at once instead of queueing, since the user may leave a question open for long.
    if (this.#lane.isAsking) throw new ShareRequestError('设备正在处理请求，请稍后刷新。');
    this.#lane.waiting += 1;
    try {
      return await this.#lane.queue.add(async () => {
        // Both steps belong inside the queued work: while this operation waited, the account may
        // have changed and the one before may have rewritten or deleted the state.
        this.call.assertActive();
        this.state = await readMobileLinkState(this.scope);
        return run();
      });
    } finally {
      this.#lane.waiting -= 1;
    }
  }

  bound(): MobileLinkState {
    if (!this.state) throw new ShareRequestError('请先绑定这台电脑。');
    return this.state;
  }

  async save(): Promise<void> {
    // Checked before writing, so that work begun for one account does not store anything after a
    // switch to another.
    this.call.assertActive();
    await writeMobileLinkState(this.bound());
  }

  async forget(): Promise<void> {
    this.call.assertActive();
    await deleteMobileLinkState(this.scope);
    this.state = undefined;
  }

  async remote(action: string, data: JsonObject = {}): Promise<JsonObject> {
    const answer = await this.call.remote('workbench', action, data);
    // The account may have changed during the request; its answer is then discarded by the error.
    this.call.assertActive();
    return isObject(answer) ? answer : {};
  }

  /** Asks in the name of this computer; what a caller has sent can never take its place. */
  asDevice(action: string, data: JsonObject = {}): Promise<JsonObject> {
    const { deviceId, deviceToken } = this.bound();
    return this.remote(action, { ...data, deviceId, deviceToken });
  }

  async #ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    this.#lane.isAsking = true;
    try {
      return await question();
    } finally {
      this.#lane.isAsking = false;
      // Throwing here replaces the user's answer, so a consent given after an account switch does
      // not count.
      this.call.assertActive();
    }
  }

  async confirm(message: string, detail: string): Promise<void> {
    const { profile, caller } = this.call;
    const payer = profile.billing?.name || '个人空间';
    const { response } = await this.#ask(() =>
      showRendererMessageBox(
        {
          type: 'question',
          message,
          detail: `${profile.username} · ${payer}\n${detail}`,
          buttons: ['取消', '确认'],
          defaultId: 0,
          cancelId: 0,
        },
        caller.window,
      ),
    );
    // The response is the index of the button: 1 is the confirming one, while 0 stands for
    // cancelling and for closing the box. Either way of declining ends the operation by an error.
    if (response !== 1) throw new ShareRequestError('已取消，本次未授权。');
  }

  async chooseFolder(defaultPath: string): Promise<string> {
    const { canceled, filePaths } = await this.#ask(() =>
      dialog.showOpenDialog(this.call.caller.window, {
        title: '确认仅可新建报告的项目目录',
        properties: ['openDirectory'],
        defaultPath,
      }),
    );
    // An empty string means that no folder was chosen; the caller has to check for it.
    return (!canceled && filePaths[0]) || '';
  }
}

/** The share of the session that the window names. */
export interface SharedSession {
  context: ShareContext;
  key: string;
  share: MobileShare | undefined;
}

export function sharedSession(link: Link): SharedSession {
  const { shares } = link.bound();
  const context = readShareContext(link.payload);
  // Shares are stored under the digest of the session's id, not the id itself, so a lookup must
  // hash it in the same way.
  const key = sha256(context.sessionId);
  return { context, key, share: shares[key] };
}
