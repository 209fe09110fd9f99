import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import {
  type ConfiguredExtension,
  getSessionExtensions,
  type SessionExtension,
} from '../../agent/extensions/extensions.ts';
import { latestOnly } from '../../lib/latestOnly.ts';

/** `enabled`: the chat has it. */
export type MergedExtension = ConfiguredExtension & {
  /** The key under which the session holds it. */
  readonly extensionKey?: string | undefined;
};

/** What is configured, then what only the session has. Nothing when the keys do not tell them apart. */
export function mergeSessionExtensions(
  configured: readonly ConfiguredExtension[],
  sessionEntries: readonly SessionExtension[],
): MergedExtension[] | undefined {
  const loaded = new Map(sessionEntries.map((entry) => [entry.extensionKey, entry]));
  const keys = new Set(configured.flatMap(({ configKey }) => configKey ?? []));
  if (loaded.size < sessionEntries.length || keys.size < configured.length) return undefined;
  return [
    ...configured.map((extension) => {
      const extensionKey = loaded.get(extension.configKey ?? '')?.extensionKey;
      return { ...extension, enabled: extensionKey !== undefined, extensionKey };
    }),
    ...sessionEntries
      .filter(({ extensionKey }) => !keys.has(extensionKey))
      .map((entry) => ({ ...entry, enabled: true })),
  ];
}

/** Null when they cannot be read. */
export type SessionExtensions = readonly SessionExtension[] | null;

/** Tells `show` what a session has loaded, now and after every change, until `stop` is called. */
export function followSessionExtensions(
  sessionId: string,
  show: (extensions: SessionExtensions) => void,
) {
  const ask = latestOnly();
  const load = async (): Promise<void> => {
    const isLatest = ask();
    const extensions = await getSessionExtensions(sessionId).catch((error: unknown) => {
      console.error('Failed to fetch session extensions:', error);
      return null;
    });
    if (isLatest()) show(extensions);
  };
  const stopListening = listenAppEvent(appEvents.SESSION_EXTENSIONS_LOADED, (changed) => {
    if (changed.sessionId === sessionId) void load();
  });
  void load();
  return {
    load,
    stop: () => {
      stopListening();
      ask();
    },
  };
}
