import { extensionName, extensionTimeout } from '../config/records.ts';
import { isObject } from '../../shared/jsonObject.ts';
import type { ConfigStore, ExtensionRecord, ToolSource } from '../contracts.ts';
import { openRecipeTools } from '../recipes/recipeTools.ts';
import { openApps } from './apps/apps.ts';
import { openAutovisualiser } from './autovisualiser/autovisualiser.ts';
import { channelsBridge } from './bridgeClient.ts';
import { openBrowser } from './browser/browser.ts';
import { findPlaywright } from './browser/playwright.ts';
import { openChannels } from './channels/channels.ts';
import { canControlDesktop, openDesktop } from './desktop/desktop.ts';
import { openDeveloper } from './developer/developer.ts';
import { openImage, serviceOrigin } from './image/image.ts';
import { knowledgeBridge, openKnowledge } from './knowledge/knowledge.ts';
import { openMemory } from './memory/memory.ts';
import { openOfficeEditor } from './office/officeEditor.ts';
import { openOfficeMaker } from './office/officeMaker.ts';
import { openSearch } from './search/search.ts';
import { openSorvel } from './sorvel/sorvel.ts';
import { openSummon } from './summon/summon.ts';
import { openTodo } from './todo.ts';
import { openTutorial } from './tutorial/tutorial.ts';

interface Opening {
  record: ExtensionRecord;
  sessionId: string;
  workingDir: string;
  config: ConfigStore;
  /** Ends the opening only, not what was opened. */
  signal: AbortSignal;
}

type Opener = (opening: Opening) => ToolSource | Promise<ToolSource>;

/** Sessions share tools that keep nothing of them: long descriptions are worked out once. */
function sharedOpener(open: (limitSeconds: number) => ToolSource): Opener {
  const sources = new Map<number, ToolSource>();
  return ({ record }) => {
    const limit = extensionTimeout(record);
    const source = sources.get(limit) ?? open(limit);
    sources.set(limit, source);
    return source;
  };
}

/**
 * The extensions that run inside this program, by the name of a built-in, of a platform extension
 * or of a bundled launcher. Every new chat opens them, so what their tools need loads at a call.
 */
export const openers = new Map<string, Opener>([
  ['apps', sharedOpener(openApps)],
  ['autovisualiser', sharedOpener(openAutovisualiser)],
  ['computercontroller', sharedOpener(openOfficeEditor)],
  ['developer', ({ record }) => openDeveloper(extensionTimeout(record))],
  ['memory', ({ config }) => openMemory(config)],
  ['orvane-channels', ({ record }) => openChannels(record)],
  ['orvane-desktop', ({ record }) => openDesktop(record)],
  ['orvane-image', ({ record, config }) => openImage(record, config)],
  ['orvane-knowledge', ({ record }) => openKnowledge(record)],
  ['orvane-office', sharedOpener(openOfficeMaker)],
  ['orvane-playwright', ({ record, sessionId, config }) => openBrowser(record, sessionId, config)],
  ['orvane-search', ({ record }) => openSearch(record)],
  ['orvane-sorvel', ({ record, config }) => openSorvel(record, config)],
  ['recipe', ({ record }) => openRecipeTools(record)],
  ['summon', sharedOpener(openSummon)],
  ['todo', sharedOpener(openTodo)],
  ['tutorial', sharedOpener(openTutorial)],
]);

/** What a launcher needs from the application around this program, and may not find. */
const needs = new Map<string, () => unknown>([
  ['orvane-channels', channelsBridge],
  ['orvane-desktop', canControlDesktop],
  ['orvane-image', serviceOrigin],
  ['orvane-knowledge', knowledgeBridge],
  ['orvane-playwright', findPlaywright],
  ['orvane-search', channelsBridge],
]);

/** Opening one of these registers with the core. */
const registering = new Set(['orvane-channels', 'orvane-knowledge', 'orvane-search']);

export function isBuiltIn({ type }: ExtensionRecord): boolean {
  return type === 'builtin' || type === 'platform';
}

export function bundledCommand(record: ExtensionRecord): string | undefined {
  const server = isObject(record['server']) ? record['server'] : record;
  const command = server['command'] ?? server['cmd'];
  return record['bundled'] === true && typeof command === 'string' ? command : undefined;
}

const launcherOf = (record: ExtensionRecord) => bundledCommand(record)?.replace(/\.cmd$/, '') ?? '';

export function lacksWhatItNeeds(record: ExtensionRecord): boolean {
  const find = needs.get(launcherOf(record));
  return find !== undefined && !find();
}

/** A bundled record whose command the user has changed has no opener: that program runs. */
export function findOwnOpener(record: ExtensionRecord): Opener | undefined {
  if (isBuiltIn(record)) return openers.get(extensionName(record));
  return openers.get(launcherOf(record));
}

/** Works out what the first chat would wait for: the descriptions of the enabled own tools. */
export async function describeOwnTools(config: ConfigStore): Promise<void> {
  const nowhere = { sessionId: '', workingDir: '', config, signal: new AbortController().signal };
  for (const { record } of await config.enabledExtensions()) {
    if (registering.has(launcherOf(record)) || lacksWhatItNeeds(record)) continue;
    const source = await findOwnOpener(record)?.({ ...nowhere, record });
    await source?.close();
  }
}
