import { BrowserWindow, ipcMain, type WebContents, type WebFrameMain } from 'electron';
import type {
  Answer,
  CallerRule,
  CallOf,
  historyOperations,
  messages,
  Operation,
  operations,
  replies,
} from '../../shared/bridge.ts';
import {
  authorizeRenderer,
  findAuthorizedWindow,
  isFromMainFrame,
  type BridgeRequest,
} from '../app/chatWindowRegistry.ts';
import { describeError } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';

interface Caller {
  readonly page: WebContents;
  /** Absent for a page that belongs to no window any more. */
  readonly window: BrowserWindow | undefined;
  readonly request: BridgeRequest;
}

/** The top page of a chat window. */
export interface ChatCaller extends Caller {
  readonly window: BrowserWindow;
  readonly frame: WebFrameMain;
  /** Throws when the page may no longer ask: needed again after each wait that matters. */
  readonly assertAuthorized: () => void;
}

type CallerOf<Row> = Row extends { caller: 'chat window' } ? ChatCaller : Caller;

type Handler<Row> = (
  caller: CallerOf<Row>,
  ...args: Parameters<CallOf<Row>>
) => ReturnType<CallOf<Row>> | Promise<ReturnType<CallOf<Row>>>;

/** A page sent the arguments, whatever their types say: handlers look before they rely on them. */
export type HandlersOf<Table> = { [Key in keyof Table]: Handler<Table[Key]> };

export type SomeOperations = Partial<HandlersOf<typeof operations>>;
export type HistoryHandlers = HandlersOf<typeof historyOperations>;
export type SomeMessages = Partial<HandlersOf<typeof messages & typeof replies>>;

function mayCall(rule: CallerRule, request: BridgeRequest): boolean {
  if (rule === 'chat window') return findAuthorizedWindow(request) !== undefined;
  return rule === 'any window' || isFromMainFrame(request);
}

function describeCaller(request: BridgeRequest) {
  return {
    page: request.sender,
    window: BrowserWindow.fromWebContents(request.sender) ?? undefined,
    frame: request.senderFrame,
    request,
    assertAuthorized: () => void authorizeRenderer(request),
  };
}

/** Pairs each row with its handler; their types have been compared before. */
function* joined(
  table: Record<string, Operation>,
  handlers: object,
): Generator<Operation & { answer: (request: BridgeRequest, args: unknown[]) => unknown }> {
  for (const [key, row] of Object.entries(table)) {
    const handler: unknown = Reflect.get(handlers, key);
    if (typeof handler !== 'function') throw new Error(`Nobody serves ${key}`);
    const answer = (request: BridgeRequest, args: unknown[]): unknown =>
      Reflect.apply(handler, undefined, [describeCaller(request), ...args]);
    yield { ...row, answer };
  }
}

/** A slip of the program, whose place the log must tell; other failures say what they are. */
function isSlip(error: unknown): boolean {
  return error instanceof TypeError ? error.cause === undefined : error instanceof ReferenceError;
}

async function answerOf(channel: string, work: () => unknown): Promise<Answer> {
  try {
    return { value: await work() };
  } catch (thrown) {
    const error = thrown instanceof Error ? thrown.message : String(thrown);
    mainLog.warn(`${channel}: ${isSlip(thrown) ? describeError(thrown) : error}`);
    return { error };
  }
}

/** Answers the requests of a table; a refused caller gets the row's text as error. */
export function serve<Table extends Record<string, Operation>>(
  table: Table,
  handlers: HandlersOf<Table>,
): void {
  for (const { channel, caller, refusal, answer } of joined(table, handlers)) {
    ipcMain.handle(channel, (event, ...args) =>
      answerOf(channel, () => {
        if (!mayCall(caller, event)) throw new Error(refusal);
        return answer(event, args);
      }),
    );
  }
}

/** Takes the one-way messages of a table; those of a refused caller are dropped. */
export function listen<Table extends Record<string, Operation>>(
  table: Table,
  handlers: HandlersOf<Table>,
): void {
  for (const { channel, caller, answer } of joined(table, handlers)) {
    ipcMain.on(channel, (event, ...args) => {
      if (mayCall(caller, event)) void answer(event, args);
    });
  }
}
