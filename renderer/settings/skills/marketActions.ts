import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { marketPromptToApp } from '../../composer/skills/appInstructions.ts';
import {
  fetchMarketPromptSkill,
  marketSkillSelection,
  type PromptSkillEntry,
} from '../../composer/skills/catalogInstructions.ts';
import {
  builtinExtensionConfig,
  builtinExtensions,
  configKeyOf,
  isExtensionSupportedOnPlatform,
} from '../../shell/config/builtinExtensions.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { setPendingSelection } from '../../team/sessionTeam.ts';
import type { TeamScope } from '../../team/teamScope.ts';
import type { ChoicePlace } from '../discover/choicePlace.ts';
import {
  supportedControllers,
  switchController,
} from '../extensions/browsers/browserControllers.ts';
import type { ExtensionStore } from '../extensions/extensionChanges.ts';
import { EDGE_CONTROLLER } from './marketEntries.ts';

export type MarketExtension = Exclude<SkillCatalogEntry, PromptSkillEntry>;

interface Configuration extends ExtensionStore {
  readonly extensionsList: readonly ConfiguredExtension[];
}

const UNSUPPORTED = '当前安装包不支持该技能';

/** The catalogue is the maker's, the server may be anybody's: the user sees where it is. */
function confirmServer({ title, endpoint }: Extract<MarketExtension, { kind: 'remote' }>) {
  return showConfirmDialog({
    title: `连接${title}？`,
    message: `它的服务器是 ${new URL(endpoint).host}。连接后，新对话可以使用它的工具，对话中的相关内容会发送到这个服务器。`,
    confirmLabel: '连接',
  });
}

/** Switches on what the market offers, for new chats. `missingKeys`: extensions without a program. */
export async function installMarketExtension(
  store: Configuration,
  entry: MarketExtension,
  missingKeys: readonly string[],
): Promise<void> {
  const { extension: name, description } = entry;
  const configured = store.extensionsList.find((extension) => extension.name === name);
  if (configured && missingKeys.includes(configKeyOf(configured))) throw new Error(UNSUPPORTED);
  if (name === EDGE_CONTROLLER) {
    const edge = supportedControllers().find(({ extension }) => extension === name);
    if (edge) return switchController(store, edge, true);
  }
  if (configured) return store.setExtensionEnabled(configKeyOf(configured), true);
  if (entry.kind === 'remote') {
    if (!(await confirmServer(entry))) return;
    const { endpoint: uri } = entry;
    const config = { type: 'streamable_http', name, description, uri, timeout: 300 } as const;
    return store.addExtension(name, config, true);
  }
  const row = builtinExtensions.find(({ id }) => id === name);
  if (!row || !isExtensionSupportedOnPlatform(name)) throw new Error(UNSUPPORTED);
  return store.addExtension(name, builtinExtensionConfig(row), true);
}

/** Installs the tools that the skill of this revision needs on this machine. */
export async function installMediaPackage({ revision }: PromptSkillEntry): Promise<boolean> {
  if (!revision) throw new Error('请刷新技能市场后重试');
  return desktopBridge.orvaneMediaSkill(revision, 'install');
}

/**
 * Leaves the skill for the composer of a chat, or opens the tasks that it brings along on the home
 * screen. Nothing is chosen for a user who has left meanwhile.
 */
export async function choosePromptSkill(
  listed: PromptSkillEntry,
  scope: TeamScope,
  { sourceSession, openApp, returnToChat }: ChoicePlace,
  left: AbortSignal,
): Promise<void> {
  if (left.aborted) return;
  if (listed.launch !== undefined && !sourceSession) return openApp(marketPromptToApp(listed));
  const entry = listed.instructions ? listed : await fetchMarketPromptSkill(listed.id);
  if (left.aborted) return;
  if (entry.revision !== listed.revision) throw new Error('技能已更新，请刷新市场后重试。');
  setPendingSelection(scope, sourceSession, marketSkillSelection(entry));
  returnToChat();
}
