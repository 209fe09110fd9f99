/*
 * Keeps the table of built-in extensions and brings the agent's configuration in line with it when
 * a window starts. The configuration is read, bundled entries that the platform does not offer are
 * removed, and what is kept goes to the sync. The sync repairs launcher commands that came from
 * another platform and then adds the rows that are missing. In the end the configuration is read
 * once more. The mark `bundled` carries the scheme: without it an entry counts as the user's own.
 */
import {
  addConfigExtension,
  type ConfiguredExtension,
  type ExtensionConfig,
  getConfiguredExtensions,
  removeConfigExtension,
} from '../../agent/extensions/extensions.ts';
import { normalizeExtensionKey } from './extensionNames.ts';

interface BuiltinExtensionBase {
  id: string;
  display_name: string;
  description: string;
  /** Switched on when it is first added. */
  enabled: boolean;
  /** Seconds. */
  timeout?: number;
}
/**
 * Runs inside the agent, so it needs no command.
 */
interface AgentExtension extends BuiltinExtensionBase {
  type: 'builtin';
}
/**
 * Started through a command of its own, whose form depends on the platform.
 */
interface LauncherExtension extends BuiltinExtensionBase {
  type: 'stdio';
  cmd: string;
  args: string[];
  /** Environment variables that the agent passes on. */
  env_keys: string[];
}
type BuiltinExtension = AgentExtension | LauncherExtension;

/**
 * An `id` is compared with configuration keys, so it must be written as such a key: lower case, no
 * spaces. Rows are added in this order. Changing a row does not reach configurations that already
 * hold the bundled entry, since the sync skips those.
 */
export const builtinExtensions: readonly BuiltinExtension[] = [
  {
    id: 'developer',
    display_name: 'Developer',
    description: 'General development tools useful for software engineering.',
    enabled: true,
    type: 'builtin',
    timeout: 300,
  },
  {
    id: 'computercontroller',
    display_name: 'Office Files',
    description: 'Read and edit DOCX, XLSX, and PDF files.',
    enabled: true,
    type: 'builtin',
    timeout: 300,
  },
  {
    id: 'orvane-browser',
    display_name: 'Browser',
    description: 'Browse websites, fill forms, and automate browser tasks.',
    enabled: true,
    type: 'stdio',
    cmd: 'orvane-playwright.cmd',
    args: ['--browser', 'msedge'],
    env_keys: [],
    timeout: 300,
  },
  {
    id: 'orvane-search',
    display_name: 'Web Search',
    description: 'Search the web directly in the background and return source links.',
    enabled: true,
    type: 'stdio',
    cmd: 'orvane-search.cmd',
    args: [],
    env_keys: ['ORVANE_CHANNELS_BRIDGE'],
    timeout: 120,
  },
  {
    id: 'orvane-desktop',
    display_name: 'Desktop Control',
    description: 'Capture the Windows desktop and control windows, mouse and keyboard.',
    enabled: true,
    type: 'stdio',
    cmd: 'orvane-desktop.cmd',
    args: [],
    env_keys: [],
    timeout: 300,
  },
  {
    id: 'orvane-knowledge',
    display_name: '知识中心',
    description: '查询资料库中的个人云文件，也可以检索 Orvane 公共知识库。',
    enabled: true,
    type: 'stdio',
    cmd: 'orvane-knowledge.cmd',
    args: [],
    env_keys: ['ORVANE_KNOWLEDGE_BRIDGE'],
    timeout: 45,
  },
  {
    id: 'orvane-channels',
    display_name: '渠道应用',
    description: '使用本机已连接的飞书、腾讯文档和 WPS，在对话中管理已授权的公众号和企业微信文档。',
    enabled: false,
    type: 'stdio',
    cmd: 'orvane-channels.cmd',
    args: [],
    env_keys: ['ORVANE_CHANNELS_BRIDGE'],
    timeout: 60,
  },
  {
    id: 'orvane-sorvel',
    display_name: 'Sorvel',
    description: '查询Sorvel项目和报价，确认后提交图片或视频生成任务。',
    enabled: false,
    type: 'stdio',
    cmd: 'orvane-sorvel.cmd',
    args: [],
    env_keys: ['ORVANE_SORVEL_BRIDGE'],
    timeout: 550,
  },
  {
    id: 'orvane-image',
    display_name: 'Image Generation',
    description: 'Generate images using Orvane GPT Image models.',
    enabled: false,
    type: 'stdio',
    cmd: 'orvane-image.cmd',
    args: [],
    env_keys: ['ORVANE_IMAGE_API_KEY'],
    timeout: 300,
  },
  {
    id: 'orvane-office',
    display_name: '办公文档',
    description: '按任务参考旧稿并输出可编辑的 PowerPoint、Word 和 Excel。',
    enabled: true,
    type: 'stdio',
    cmd: 'orvane-office.cmd',
    args: [],
    env_keys: [],
    timeout: 300,
  },
  {
    id: 'autovisualiser',
    display_name: 'Auto Visualiser',
    description: 'Data visualization and UI generation tools',
    enabled: false,
    type: 'builtin',
    timeout: 300,
  },
  {
    id: 'memory',
    display_name: 'Memory',
    description: 'Teach nimbrel your preferences as you go.',
    enabled: true,
    type: 'builtin',
    timeout: 300,
  },
  {
    id: 'tutorial',
    display_name: 'Tutorial',
    description: 'Access interactive tutorials and guides',
    enabled: false,
    type: 'builtin',
  },
];

type Platform = 'darwin' | 'win32' | 'linux';

/**
 * Commands without the ending that `bundledExtensionCommand` adds. An id may stand here without a
 * row in the table: `orvane-browser-chrome` is not added by the sync, but an entry of that name
 * still gets its command repaired.
 */
const bundledExtensionCommands: Readonly<Record<string, string>> = {
  'orvane-browser': 'orvane-playwright',
  'orvane-browser-chrome': 'orvane-playwright',
  'orvane-browser-qq': 'orvane-playwright',
  'orvane-search': 'orvane-search',
  'orvane-desktop': 'orvane-desktop',
  'orvane-knowledge': 'orvane-knowledge',
  'orvane-channels': 'orvane-channels',
  'orvane-sorvel': 'orvane-sorvel',
  'orvane-image': 'orvane-image',
  'orvane-office': 'orvane-office',
};

/**
 * On macOS these are neither added nor kept, and they have no launcher command.
 */
const macExcludedExtensionIds = ['orvane-desktop', 'orvane-browser-qq', 'orvane-sorvel'];

/** Withdrawn from the product; what a configuration still holds of them goes at the next start. */
const retiredBuiltinExtensionIds: readonly string[] = [];

/**
 * The least that the search may have. Were its row in the table lower, say 60, the entry would be
 * added with 60 and rewritten to 120 at the next start.
 */
const SEARCH_TIMEOUT_SECONDS = 120;
const CHANNELS_BRIDGE = 'ORVANE_CHANNELS_BRIDGE';

export function getPlatform(): Platform {
  const name = window.desktopBridge?.platform;
  // Anything else, a missing bridge included, counts as Windows.
  return name === 'darwin' || name === 'linux' ? name : 'win32';
}

export function isExtensionSupportedOnPlatform(id: string, platform = getPlatform()): boolean {
  // Ids that are not known here pass as supported, so a user's own extension is not ruled out.
  return platform !== 'darwin' || !macExcludedExtensionIds.includes(id);
}

/** The launcher that starts a bundled extension here, if it has one and is offered. */
export function bundledExtensionCommand(id: string, platform = getPlatform()): string | undefined {
  if (!isExtensionSupportedOnPlatform(id, platform)) return undefined;
  // A plain lookup would also find what objects inherit, so an extension named "constructor" would
  // seem to have a launcher.
  if (!Object.hasOwn(bundledExtensionCommands, id)) return undefined;
  const launcher = bundledExtensionCommands[id];
  // Linux gets the `.cmd` form too; macOS alone uses the bare name.
  return platform === 'darwin' ? launcher : `${launcher}.cmd`;
}

export function isBundledExtensionCommand(
  id: string,
  cmd: string,
  platform = getPlatform(),
): boolean {
  const command = bundledExtensionCommand(id, platform);
  if (command === undefined) return false;
  // macOS also accepts the Windows form, as in a configuration not yet repaired:
  // `orvane-search.cmd` passes there. The reverse does not hold, so `orvane-search` is refused on
  // Windows.
  return cmd === command || (platform === 'darwin' && cmd === `${command}.cmd`);
}

/**
 * Supplied by the caller, so the sync does not depend on where entries are stored. The sync waits
 * for each call before it makes the next.
 */
export type AddExtension = (
  name: string,
  config: ExtensionConfig,
  enabled: boolean,
) => Promise<void>;
type StdioExtension = Extract<ConfiguredExtension, { type: 'stdio' }>;

/**
 * The stored key wins over the name. A key made from the name loses spaces but keeps hyphens:
 * "Orvane Search" gives "orvanesearch", which does not match the row `orvane-search`.
 */
export function configKeyOf(extension: ConfiguredExtension): string {
  return extension.configKey ?? normalizeExtensionKey(extension.name);
}

/** Early versions of the search could not reach the channels and gave up too soon. */
function outdatedSearch(id: string, { args, env_keys, timeout }: StdioExtension): boolean {
  // An entry with arguments of its own is not treated as outdated, whatever its timeout.
  if (id !== 'orvane-search' || args?.length) return false;
  // A missing timeout counts as 0 and so as too short.
  return !env_keys?.includes(CHANNELS_BRIDGE) || (timeout ?? 0) < SEARCH_TIMEOUT_SECONDS;
}

/** Undefined when it is right for this platform already, or when the user changed its command. */
function repairLauncher(
  extension: StdioExtension,
  platform: Platform,
): ExtensionConfig | undefined {
  const id = normalizeExtensionKey(extension.name);
  const cmd = bundledExtensionCommand(id, platform);
  // The form on the other side: for `orvane-knowledge` on Windows, `cmd` is `orvane-knowledge.cmd`
  // and this is `orvane-knowledge`. It is undefined for ids that macOS leaves out; their entries
  // have no other form to be repaired from.
  const foreign = bundledExtensionCommand(id, platform === 'darwin' ? 'win32' : 'darwin');
  if (!cmd || !foreign || (extension.cmd !== cmd && extension.cmd !== foreign)) return undefined;
  // These two belong to the stored entry and not to a configuration to be written; the caller
  // passes `enabled` on separately.
  const { enabled: _enabled, configKey: _configKey, ...config } = extension;
  if (outdatedSearch(id, extension)) {
    // Sets the command as well, so an old search from another platform is put right in one write.
    // A longer timeout is kept: 60 becomes 120, while 200 stays. The set prevents a second copy of
    // the variable when just the timeout was too short.
    return {
      ...config,
      cmd,
      timeout: Math.max(SEARCH_TIMEOUT_SECONDS, config.timeout ?? 0),
      env_keys: [...new Set([...(config.env_keys ?? []), CHANNELS_BRIDGE])],
    };
  }
  return extension.cmd === foreign ? { ...config, cmd } : undefined;
}

/**
 * The mark `bundled` set here is what makes later starts leave the entry in place.
 */
export function builtinExtensionConfig(
  row: BuiltinExtension,
  platform = getPlatform(),
): ExtensionConfig {
  // `tutorial` has no timeout in the table and gets 300 from here.
  const { id: name, description, display_name, timeout = 300 } = row;
  if (row.type === 'builtin') {
    return { type: 'builtin', name, description, display_name, timeout, bundled: true };
  }
  // The command for the platform comes first; the one in the row serves when the id has no
  // launcher here.
  const cmd = bundledExtensionCommand(name, platform) ?? row.cmd;
  const { args, env_keys } = row;
  return { type: 'stdio', name, description, timeout, cmd, args, env_keys, bundled: true };
}

/**
 * Brings the configured extensions in line with the table: repairs launchers that came from another
 * platform and adds what is missing. An entry of the user's own under a built-in name is replaced,
 * but stays on or off as it was.
 */
export async function syncBuiltinExtensions(
  configured: readonly ConfiguredExtension[],
  add: AddExtension,
  platform = getPlatform(),
): Promise<void> {
  try {
    for (const extension of configured) {
      // Stdio entries without the mark are the user's and keep their command, even one that looks
      // like a launcher.
      if (extension.type !== 'stdio' || !extension.bundled) continue;
      const repaired = repairLauncher(extension, platform);
      if (repaired) await add(extension.name, repaired, extension.enabled);
    }
    for (const row of builtinExtensions) {
      if (!isExtensionSupportedOnPlatform(row.id, platform)) continue;
      // Searches the list as it was before the repairs above. That is enough, because a repaired
      // entry was bundled already and is skipped here.
      const existing = configured.find((extension) => configKeyOf(extension) === row.id);
      if (existing?.bundled) continue;
      // The browser starts switched off on macOS. This matters for a new entry alone, as an
      // existing one brings its own switch.
      const enabledAtFirst = row.enabled && !(row.id === 'orvane-browser' && platform === 'darwin');
      // `??` and not `||`: an entry that the user switched off has `false` here, which must win
      // over a row that is on.
      await add(row.id, builtinExtensionConfig(row, platform), existing?.enabled ?? enabledAtFirst);
    }
  } catch (error) {
    console.error('Failed to sync built-in extensions:', error);
    // What was written before the failure stays. The next start reads the configuration again and
    // goes on with what is still missing.
    throw error;
  }
}

/** Removes bundled extensions that this platform does not offer; gives back the others. */
export async function pruneUnavailableBundledExtensions(
  configured: readonly ConfiguredExtension[],
  remove: (configKey: string) => Promise<void>,
  platform = getPlatform(),
): Promise<ConfiguredExtension[]> {
  const kept: ConfiguredExtension[] = [];
  for (const extension of configured) {
    const key = configKeyOf(extension);
    // Two reasons to go: the id is retired everywhere, or this platform leaves it out.
    const available =
      !retiredBuiltinExtensionIds.includes(key) && isExtensionSupportedOnPlatform(key, platform);
    // The user's own entry stays even under such a name: `orvane-desktop` without the mark is kept
    // on macOS. When a removal fails, the error ends the loop and the entries after it are not
    // looked at.
    if (!extension.bundled || available) kept.push(extension);
    else await remove(key);
  }
  return kept;
}

/** The agent's extensions, brought in line; the warnings are about what it held before. */
export async function loadExtensionsAtStart(
  platform = getPlatform(),
): ReturnType<typeof getConfiguredExtensions> {
  const { extensions, warnings } = await getConfiguredExtensions();
  // The sync has to work on the pruned list; in the first one, an entry just removed would still
  // count as present.
  const kept = await pruneUnavailableBundledExtensions(extensions, removeConfigExtension, platform);
  const add: AddExtension = (_name, config, enabled) => addConfigExtension(config, enabled);
  await syncBuiltinExtensions(kept, add, platform);
  // Read anew, so that callers get the entries as the agent now holds them, keys included.
  return { extensions: (await getConfiguredExtensions()).extensions, warnings };
}
