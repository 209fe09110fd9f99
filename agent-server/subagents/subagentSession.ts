/*
 * Runs a sub-agent's session on top of its parent's turn: tools are borrowed, questions go out
 * through the parent's session, and updates become mere signs of life.
 */
import { isObject } from '../../shared/jsonObject.ts';
import { LiveSession } from '../sessions/liveSession.ts';
import type { Session } from '../sessions/sessionStore.ts';
import type { ToolTurn } from '../turn/toolCalls.ts';
import { BorrowedTools } from './borrowedTools.ts';

/** No window listens to a sub-agent: it asks, and shows that it lives, through its parent. */
export class SubagentSession extends LiveSession {
  readonly #parent: ToolTurn;
  readonly #name: string;

  constructor({ id, name, recipe }: Session, parent: ToolTurn) {
    super(id, new BorrowedTools(id, parent.session.extensions, parent.config, recipe));
    this.#parent = parent;
    this.#name = name;
  }

  override get ownerId(): string {
    return this.#parent.session.ownerId;
  }

  /**
   * The update itself is dropped; the parent's turn only hears which of two states holds.
   */
  protected override deliver(): void {
    const { life, run } = this.#parent;
    life.moved(run.paused ? '任务已暂停' : '子代理正在工作');
  }

  override ask(method: string, params: object, signal: AbortSignal): Promise<unknown> {
    const meta = '_meta' in params && isObject(params._meta) ? params._meta['nimbrel'] : undefined;
    // The name is spread last, so it wins over a `subagentName` already in the params. Other
    // `nimbrel` entries are kept.
    const nimbrel = { ...(isObject(meta) && meta), subagentName: this.#name };
    return this.#parent.session.ask(method, { ...params, _meta: { nimbrel } }, signal);
  }
}
