/**
 * Runs in every window before its page and publishes `desktopBridge` and `appConfig` there, all
 * that the page ever sees of the platform. It is bundled into one file and may use nothing of Node.
 */
import { contextBridge, ipcRenderer, webUtils } from 'electron';
import {
  historyOperations,
  messages,
  operations,
  questions,
  replies,
  type Answer,
  type AppConfig,
  type Asked,
  type BridgeEvent,
  type BridgeEvents,
  type DesktopBridge,
  type Operation,
  type Told,
} from '../../shared/bridge.ts';
import type { MessageBoxReply, MessageBoxRequest } from '../../shared/messageBox.ts';
import type { RendererConfig } from '../../shared/rendererConfig.ts';
import { appSettingsDefaults } from '../../shared/settings.ts';
import { followStorage } from './changedTexts.ts';

/**
 * The core answers with an envelope, `{ error }` or `{ value }`, which is opened here. An error's
 * text becomes a fresh `Error`, so the page's promise rejects with that message alone.
 */
async function ask(channel: string, ...args: unknown[]): Promise<unknown> {
  const answer: Answer = await ipcRenderer.invoke(channel, ...args);
  if ('error' in answer) throw new Error(answer.error);
  return answer.value;
}

type Table = Record<string, Operation>;

/** One function for each row of a table; its type is that of the row. */
// oxlint-disable-next-line typescript/no-explicit-any -- `fromEntries` cannot know the rows' types
function eachRow(table: Table, make: (channel: string) => unknown): any {
  // The table's own keys become the names on the bridge, while `channel` stays inside the function
  // made for it.
  return Object.fromEntries(Object.entries(table).map(([key, row]) => [key, make(row.channel)]));
}
const askEach = (table: Table) =>
  eachRow(
    table,
    (channel) =>
      (...args: unknown[]) =>
        ask(channel, ...args),
  );
/**
 * `send` brings nothing back, so the page cannot learn here whether a message was handled; what
 * needs an answer belongs in a table for `askEach`.
 */
const tellEach = (table: Table) =>
  eachRow(
    table,
    (channel) =>
      (...args: unknown[]) =>
        ipcRenderer.send(channel, ...args),
  );

const asked: Asked<typeof operations> = askEach(operations);
const history: Asked<typeof historyOperations> = askEach(historyOperations);
const told: Told<typeof messages> = tellEach(messages);
const replied: Told<typeof replies> = tellEach(replies);

/**
 * The configuration comes as JSON among the process arguments, and the first one that begins with
 * `{` is taken. No other argument may begin so before it. Without one the result is an empty
 * object, which `getConfig` warns of.
 */
function readConfig(): RendererConfig {
  const argument = process.argv.find((text) => text.startsWith('{'));
  return argument === undefined ? {} : JSON.parse(argument);
}
const config = readConfig();
/** Asking stops the page, so it is done once. */
let version = '';

/**
 * A thrown error, an answer that is not text and an empty one all lead to the locale of the start.
 * The page waits while the core answers, so this runs only when the locale is wanted.
 */
function liveLocale(): string | undefined {
  try {
    const locale: unknown = ipcRenderer.sendSync(questions.appLocale.channel);
    if (typeof locale === 'string' && locale) return locale;
  } catch {
    // The language of the window's start is the next best answer.
  }
  return config.NIMBREL_LOCALE;
}

// A page inside the window's page has nothing stored, and must not reach the core.
const isWindowPage = window === window.top;

/**
 * In an inner page this does nothing, so `setSetting` may call it without looking where it runs.
 */
const noteChangedText = isWindowPage
  ? followStorage(
      (times) => ipcRenderer.sendSync(questions.storageAdvice.channel, times),
      replied.changedText,
    )
  : () => {};

// Events

type Listener = (...values: unknown[]) => void;
/**
 * Holds, for each channel, what the page added through `on`, so that `emit` can reach it.
 * Listeners that go straight to `subscribe`, such as that of `onStartRecipe`, are not in here and
 * never hear an `emit`.
 */
const listeners = new Map<string, Set<Listener>>();

/** Message boxes have a protocol of their own, which pages must not disturb. */
const isPrivate = (channel: string) => channel.startsWith('orvane-message-box:');

/** `listener` gets the payload alone. */
function subscribe<Event extends BridgeEvent>(
  event: Event,
  listener: ((...payload: BridgeEvents[Event]) => void) | undefined,
): () => void {
  const receive = (_event: unknown, ...payload: unknown[]) =>
    listener?.(...(payload as BridgeEvents[Event]));
  ipcRenderer.on(event, receive);
  // Removal needs the very function that was added, so `receive` is kept and not the page's
  // listener.
  return () => {
    ipcRenderer.removeListener(event, receive);
    // The page's listener may hold this very function; across the bridge neither would be freed.
    listener = undefined;
  };
}

/**
 * Each call wraps the listener anew, so a function added twice is heard twice, and each returned
 * function ends only its own subscription. A listener is reached in two ways: by messages from the
 * core through `subscribe`, and by `emit` through `listeners`.
 */
const on: DesktopBridge['on'] = (channel, listener) => {
  if (isPrivate(channel)) return () => {};
  let heard: typeof listener | undefined = listener;
  const own: Listener = (...values) => heard && Reflect.apply(heard, undefined, values);
  const known = listeners.get(channel) ?? new Set();
  listeners.set(channel, known.add(own));
  // The platform's own event record would hand its message channel to the page.
  const unsubscribe = subscribe(channel, (...payload) => own({}, ...payload));
  return () => {
    known.delete(own);
    unsubscribe();
    // Here too the page's listener may hold this function.
    heard = undefined;
  };
};

/**
 * This stays within the window and sends nothing to the core. The values go on as given, so the
 * first takes the place where listeners of `on` expect the event record.
 */
function emit(channel: string, ...values: unknown[]): void {
  if (isPrivate(channel)) return;
  for (const listener of listeners.get(channel) ?? []) listener(...values);
}

// Elsewhere the core hears of this button from the system.
if (process.platform === 'darwin') {
  window.addEventListener('mouseup', ({ button }) => {
    // Button 3 is the mouse's back button. The empty object stands where the event record would
    // be.
    if (button === 3) emit('mouse-back-button-clicked', {});
  });
}

const onOrvaneUpdateReady: DesktopBridge['onOrvaneUpdateReady'] = (callback) =>
  subscribe('orvane-update-ready', (version) => {
    // Only null or three plain numbers get through: `1.4.0` does, `v1.4.0` and `1.4.0-beta` are
    // dropped without a word.
    if (version === null || /^\d+\.\d+\.\d+$/.test(version)) callback(version);
  });

const onVideoRead: DesktopBridge['onVideoRead'] = (handler) => {
  // Each request is answered under its `jobId`, also when the handler throws or rejects. An error
  // without a text, or a thrown value that is no `Error`, gets the general message.
  subscribe('video-read', async (jobId, request) => {
    try {
      replied.videoResult(jobId, await handler(request));
    } catch (error) {
      const text = error instanceof Error ? error.message : '';
      replied.videoResult(jobId, { error: text || '视频读取失败' });
    }
  });
};

// Settings

const isTrue = (text: string) => text === 'true';

/** Settings that older versions kept in the page's storage; they count until they are written. */
const legacySettings: Record<string, { key: string; convert: (text: string) => unknown }> = {
  theme: {
    key: 'theme',
    // An unknown theme such as `blue` becomes undefined, which sends `getSetting` on to the core.
    convert: (text) => (text === 'dark' || text === 'light' ? text : undefined),
  },
  useSystemTheme: { key: 'use_system_theme', convert: isTrue },
  responseStyle: { key: 'response_style', convert: (text) => text },
  showPricing: { key: 'show_pricing', convert: isTrue },
  seenAnnouncementIds: { key: 'seenAnnouncementIds', convert: parseJson },
};

/**
 * Text that cannot be parsed counts as nothing stored. The table above can name this function
 * because declarations are hoisted.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function findLegacySetting(name: string): unknown {
  // `hasOwn` keeps a key such as `constructor` from finding what every object inherits.
  const legacy = Object.hasOwn(legacySettings, name) ? legacySettings[name] : undefined;
  const text = legacy && localStorage.getItem(legacy.key);
  return typeof text === 'string' ? legacy?.convert(text) : undefined;
}

// oxlint-disable-next-line typescript/no-explicit-any -- the caller's key gives the type
async function getSetting(key: string): Promise<any> {
  try {
    // It must be `??` and not `||`: a stored `false` is a real answer and must not be replaced by
    // the core's.
    return findLegacySetting(key) ?? (await asked.getSetting(key));
  } catch (error) {
    console.error(`Failed to get setting '${key}', using default`, error);
    return new Map<string, unknown>(Object.entries(appSettingsDefaults)).get(key);
  }
}

async function setSetting(key: string, value: unknown): Promise<void> {
  const legacy = Object.hasOwn(legacySettings, key) ? legacySettings[key] : undefined;
  if (legacy) {
    // The old entry has to go, or `getSetting` would go on finding it before the newly written
    // value.
    localStorage.removeItem(legacy.key);
    noteChangedText(legacy.key);
  }
  await asked.setSetting(key, value);
}

// Message boxes

const onOrvaneMessageBox: DesktopBridge['onOrvaneMessageBox'] = (handler) => {
  // The boxes still waiting for an answer, each with what to run if it is cancelled. Whether an id
  // is in here decides whether a reply still counts.
  const open = new Map<string, Set<() => void>>();

  const cancel = (id: string) => {
    const callbacks = open.get(id);
    // The id goes first, so a reply made from within one of the callbacks is no longer sent.
    open.delete(id);
    for (const callback of callbacks ?? []) callback();
  };

  const show = (id: string, request: MessageBoxRequest) => {
    const callbacks = new Set<() => void>();
    // Entered before the handler runs, because it may reply at once and `reply` needs the entry.
    open.set(id, callbacks);
    const reply = (answer: MessageBoxReply) => {
      // `delete` is true only the first time, so a second reply, or one after a cancellation, is
      // ignored.
      if (open.delete(id)) replied.messageBoxReply(id, answer);
    };
    const onCancel = (callback: () => void) => {
      callbacks.add(callback);
      return () => void callbacks.delete(callback);
    };
    try {
      handler(request, reply, onCancel);
    } catch {
      cancel(id);
      replied.messageBoxReply(id, null);
    }
  };

  const stopOpen = subscribe('orvane-message-box:open', show);
  const stopCancel = subscribe('orvane-message-box:cancel', cancel);
  // Said only after both subscriptions, so that a box sent in response finds its listener.
  replied.messageBoxReady(true);
  return () => {
    // Listening ends before the open boxes are cancelled, so no new one can arrive in between.
    stopOpen();
    stopCancel();
    replied.messageBoxReady(false);
    for (const id of open.keys()) cancel(id);
  };
};

const pathOf = (file: File) => webUtils.getPathForFile(file);

/**
 * The order matters: members below the two spreads replace rows of the same name. Thus the page
 * gets the `getSetting` that knows the old storage, not the bare question to the core.
 */
const desktopBridge: DesktopBridge = {
  ...asked,
  ...told,
  platform: process.platform,
  arch: process.arch,
  getConfig: () => {
    if (Object.keys(config).length === 0) {
      console.warn(
        'No config provided by main process. This may indicate an initialization issue.',
      );
    }
    return config;
  },
  // The core is asked only if the configuration names no version, and an empty answer is not kept,
  // so the next call asks again.
  getVersion: () =>
    (version ||=
      config.NIMBREL_VERSION || ipcRenderer.sendSync(questions.appVersion.channel) || ''),
  noteChangedText,
  createChatWindow: (request = {}) => told.createChatWindow(request),
  getSetting,
  setSetting,
  getPathForFile: pathOf,
  getPathsForFiles: (files) => files.map(pathOf),
  // A `File` is turned into its path on this side, so the core is sent text.
  revealPicked: (file) => asked.revealPicked(pathOf(file)),
  saveDocument: (request, source) => asked.saveDocument(request, source ? pathOf(source) : ''),
  // Only a strict `true` is passed on; `1` or `'true'` from the page polls without it.
  orvaneWeChatPoll: (allowRegistering) =>
    allowRegistering === true ? asked.orvaneWeChatPoll(true) : asked.orvaneWeChatPoll(),
  orvaneMatrixPart: async (part, bytes) =>
    asked.orvaneMatrixPart(
      part,
      bytes instanceof Blob ? new Uint8Array(await bytes.arrayBuffer()) : bytes,
    ),
  historyMigration: history,
  on,
  emit,
  onStartRecipe: (callback) => subscribe('start-recipe', callback),
  onCloudDoc: (callback) => subscribe('cloud-doc-state', callback),
  onPreviewBrowser: (callback) => subscribe('preview-browser-state', callback),
  onAccessDefaultChanged: (callback) => subscribe('orvane-access-changed', callback),
  onOrvaneUpdateReady,
  // Unlike its neighbours this returns nothing, so the page cannot end the subscription.
  onUpdaterEvent: (callback) => void subscribe('updater-event', callback),
  onVideoRead,
  onOrvaneMessageBox,
};

function currentConfig(): RendererConfig {
  const locale = liveLocale();
  return { ...config, ...(locale !== undefined && { NIMBREL_LOCALE: locale }) };
}

const appConfig: AppConfig = {
  // Only the locale is worth a question that stops the page; other keys come from the
  // configuration of the start.
  get: (key) => (key === 'NIMBREL_LOCALE' ? currentConfig() : config)[key],
  getAll: currentConfig,
};

if (isWindowPage) {
  contextBridge.exposeInMainWorld('desktopBridge', desktopBridge);
  contextBridge.exposeInMainWorld('appConfig', appConfig);
}
