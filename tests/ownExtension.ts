import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type {
  ConfigStore,
  JsonObject,
  ToolCallContext,
  ToolOutcome,
} from '../agent-server/contracts.ts';
import { extensionOpener } from '../agent-server/extensions/openExtension.ts';

interface Options {
  name?: string;
  args?: string[];
  secrets?: Record<string, string>;
  /** How many seconds a call may take. */
  timeout?: number;
}

/** An extension's record as the window stores it for a launcher of the application. */
export function bundledRecord(
  launcher: string,
  { name = launcher, args = [], timeout }: Options = {},
) {
  const server = { name, command: `${launcher}.cmd`, args };
  return { type: 'mcp', bundled: true, server, ...(timeout !== undefined && { timeout }) };
}

export function textOf({ content }: ToolOutcome): string {
  const items = content.flatMap((item) => (item.type === 'content' ? [item.content] : []));
  return items.flatMap(({ text }) => (typeof text === 'string' ? [text] : [])).join('\n');
}

/** Opens it for one test, as a chat with a working folder of its own would. */
export async function openBundled(launcher: string, options: Options = {}) {
  const record = bundledRecord(launcher, options);
  const session = { sessionId: 's1', workingDir: mkdtempSync(join(tmpdir(), 'extension-')) };
  onTestFinished(() => rmSync(session.workingDir, { recursive: true, force: true }));
  const read = async (key: string) => options.secrets?.[key];
  const config = { read, secret: read } as Partial<ConfigStore> as ConfigStore;
  const source = await extensionOpener(config)(record, session, new AbortController().signal);
  onTestFinished(() => source.close());
  const listed = (tool: string) => `${record.server.name}__${tool}`;
  let turn = new AbortController();
  return {
    source,
    workingDir: session.workingDir,
    call: (tool: string, input: JsonObject = {}, caller: Partial<ToolCallContext> = {}) =>
      source.call(listed(tool), input, {
        ...session,
        signal: turn.signal,
        notify: () => {},
        ...caller,
      }),
    inspect: async (tool: string, input: JsonObject) =>
      source.inspect?.(listed(tool), input, session.workingDir),
    /** Stops what still runs in the turn, too. */
    endTurn: () => {
      turn.abort();
      turn = new AbortController();
    },
  };
}
