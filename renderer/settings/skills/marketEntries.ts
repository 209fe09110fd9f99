import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import {
  configKeyOf,
  isExtensionSupportedOnPlatform,
} from '../../shell/config/builtinExtensions.ts';
import { isBrowserController } from '../extensions/browsers/browserControllers.ts';

export const ALL_SKILLS = '全部';
export const skillMarketCategories = [ALL_SKILLS, '网络', '电脑', '办公', '创作'] as const;
type SkillMarketCategory = (typeof skillMarketCategories)[number];

/** This skill needs tools of its own on this machine before it can be used. */
export const MEDIA_OPERATIONS = 'media-operations';

/** The extension behind the skill that drives a browser; the controllers of others count as well. */
export const EDGE_CONTROLLER = 'orvane-browser';

export interface MarketFilter {
  readonly category: SkillMarketCategory;
  readonly query: string;
  /** Lists the remote connectors; else everything but those. */
  readonly connectorsOnly: boolean;
}

export function findMarketEntries(
  entries: readonly SkillCatalogEntry[],
  { category, query, connectorsOnly }: MarketFilter,
): SkillCatalogEntry[] {
  const wanted = query.trim().toLowerCase();
  return entries.filter((entry) => {
    const isConnector = entry.kind === 'remote';
    if (entry.kind === 'bundled' && !isExtensionSupportedOnPlatform(entry.extension)) return false;
    if (connectorsOnly ? !isConnector : isConnector || entry.category === '连接器') return false;
    if (category !== ALL_SKILLS && entry.category !== category) return false;
    return `${entry.title} ${entry.description}`.toLowerCase().includes(wanted);
  });
}

/** Whether new chats can use what the market offers. `missingKeys`: extensions without a program. */
export function isEntryInstalled(
  entry: SkillCatalogEntry,
  extensions: readonly ConfiguredExtension[],
  missingKeys: readonly string[],
): boolean {
  if (entry.kind === 'prompt') return false;
  return extensions.some(
    (extension) =>
      extension.enabled &&
      !missingKeys.includes(configKeyOf(extension)) &&
      (extension.name === entry.extension ||
        (entry.extension === EDGE_CONTROLLER && isBrowserController(extension.name))),
  );
}
