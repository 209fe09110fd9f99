import type { ConfiguredExtension, ExtensionConfig } from '../../agent/extensions/extensions.ts';
import type { ConnectorStatus } from '../../channels/connectors/connectorStatus.ts';
import { CHANNELS } from './extensionList.ts';

/** The extensions chosen for the next new chat. */
export interface ExtensionDraft {
  readonly selectedNames: ReadonlySet<string>;
}

type Named = Pick<ExtensionConfig, 'name'>;

export function createExtensionDraft(
  extensions: readonly ConfiguredExtension[] = [],
): ExtensionDraft {
  const enabled = extensions.filter((extension) => extension.enabled);
  return { selectedNames: new Set(enabled.map(({ name }) => name)) };
}

export const isInExtensionDraft = ({ name }: Named, draft: ExtensionDraft): boolean =>
  draft.selectedNames.has(name);

export function toggleExtensionDraft(draft: ExtensionDraft, extension: Named): ExtensionDraft {
  const selectedNames = new Set(draft.selectedNames);
  if (!selectedNames.delete(extension.name)) selectedNames.add(extension.name);
  return { selectedNames };
}

/** Documents and accounts that the agent reaches only with the extension for channels. */
const channelConnectors = [
  'feishu',
  'tencent-docs',
  'wps',
  'wechat-publisher',
  'wecom-documents',
] as const;

/** What is enabled in a new chat: with one of its connectors also the extension for channels. */
export function withConnectors(
  extensions: readonly ConfiguredExtension[],
  status: ConnectorStatus,
): readonly ConfiguredExtension[] {
  if (!channelConnectors.some((id) => status[id] === 'connected')) return extensions;
  return extensions.map((extension) =>
    extension.name === CHANNELS && extension.bundled ? { ...extension, enabled: true } : extension,
  );
}

export function applyExtensionDraft(
  extensions: readonly ConfiguredExtension[],
  draft: ExtensionDraft,
): ExtensionConfig[] {
  return extensions
    .filter((extension) => isInExtensionDraft(extension, draft))
    .map(({ enabled: _enabled, ...config }) => config);
}
