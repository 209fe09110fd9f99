import { ownExtensionNames } from '../../shared/ownExtensions.ts';
import { isInstalled } from './installed.ts';
import { extensionKey, extensionName } from '../config/records.ts';
import type { ConfigStore, ExtensionRecord, OpenExtension, ToolSource } from '../contracts.ts';
import { isRecipeTool } from '../recipes/recipeExtension.ts';
import { findOwnOpener, isBuiltIn } from './ownExtensions.ts';
import { ownToolSource } from './ownTools.ts';

/** Connects extensions; secrets that their records name come from `config`. */
export function extensionOpener(config: ConfigStore): OpenExtension {
  return async (record, session, signal) => {
    signal.throwIfAborted();
    if (isUnbuilt(record)) return ownToolSource(extensionName(record), []);
    const source = await (findOwnOpener(record)?.({ ...session, record, config, signal }) ??
      openServer(record, session.workingDir, config, signal));
    return withAvailableTools(source, record);
  };
}

/** The window enables some that this version does not have yet; they come without tools. */
export function isUnbuilt(record: ExtensionRecord): boolean {
  return isBuiltIn(record) && !findOwnOpener(record);
}

/**
 * The user would take its tools for the application's own. Under the other names of those the
 * configuration holds them already.
 */
function takesOwnName(record: ExtensionRecord): boolean {
  const key = extensionKey(record);
  const isFree = !key.startsWith('orvane') && !isRecipeTool(`${key}__`);
  return !isFree && ownExtensionNames.has(key) && record['bundled'] !== true;
}

/** The client library takes long to load, so only those who need it wait for it. */
async function openServer(
  record: ExtensionRecord,
  workingDir: string,
  config: ConfigStore,
  signal: AbortSignal,
): Promise<ToolSource> {
  if (takesOwnName(record)) {
    throw new Error(`${extensionName(record)} 是自带扩展的名称，请为这个扩展换一个名称。`);
  }
  // Windows would go on to look for a program of that name in the working folder.
  if (!(await isInstalled(record))) throw new Error(`组件 ${extensionName(record)} 未安装。`);
  const { describeServer } = await import('./mcp/connection.ts');
  const { openMcpExtension } = await import('./mcp/mcpExtension.ts');
  return openMcpExtension(await describeServer(record, workingDir, config), signal);
}

function withAvailableTools(source: ToolSource, record: ExtensionRecord): ToolSource {
  const available = record['available_tools'];
  if (!Array.isArray(available) || available.length === 0) return source;
  const prefix = `${extensionName(record)}__`;
  const allowed = (name: string) =>
    available.includes(name) || available.includes(name.slice(prefix.length));
  return {
    ...source,
    tools: () => source.tools().filter((tool) => allowed(tool.name)),
    call: (name, input, context) =>
      allowed(name)
        ? source.call(name, input, context)
        : Promise.reject(new Error(`The tool ${name} is not available.`)),
  };
}
