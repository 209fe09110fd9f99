import { extensionName, extensionTimeout, isObject } from '../config/records.ts';
import type { ConfigStore, ExtensionRecord, ToolSource } from '../contracts.ts';
import { openDeveloper } from './developer/developer.ts';
import { openMemory } from './memory/memory.ts';
import { openSummon } from './summon/summon.ts';
import { openTodo } from './todo.ts';

interface Opening {
  record: ExtensionRecord;
  sessionId: string;
  workingDir: string;
  config: ConfigStore;
  /** Ends the opening only, not what was opened. */
  signal: AbortSignal;
}

type Opener = (opening: Opening) => ToolSource | Promise<ToolSource>;

/**
 * The extensions that run inside this program, by the name of a built-in, of a platform extension
 * or of a bundled launcher. Every new chat opens them, so what their tools need loads at a call.
 */
const openers = new Map<string, Opener>([
  ['developer', ({ record }) => openDeveloper(extensionTimeout(record))],
  ['memory', ({ workingDir }) => openMemory(workingDir)],
  ['summon', () => openSummon()],
  ['todo', () => openTodo()],
]);

export function isBuiltIn({ type }: ExtensionRecord): boolean {
  return type === 'builtin' || type === 'platform';
}

/** The program of an extension that came with the application. */
export function bundledCommand(record: ExtensionRecord): string | undefined {
  const server = isObject(record['server']) ? record['server'] : record;
  const command = server['command'] ?? server['cmd'];
  return record['bundled'] === true && typeof command === 'string' ? command : undefined;
}

/** None for a bundled record whose command the user has changed: that program is started. */
export function findOwnOpener(record: ExtensionRecord): Opener | undefined {
  if (isBuiltIn(record)) return openers.get(extensionName(record));
  return openers.get(bundledCommand(record)?.replace(/\.cmd$/, '') ?? '');
}
