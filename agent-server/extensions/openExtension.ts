import { extensionName } from '../config/records.ts';
import type { ConfigStore, ExtensionRecord, OpenExtension, ToolSource } from '../seams.ts';
import { openDeveloper } from './developer/developer.ts';
import { ownToolSource } from './ownTools.ts';

/** Connects extensions; secrets that their records name come from `config`. */
export function extensionOpener(config: ConfigStore): OpenExtension {
  return async (record, session, signal) => {
    signal.throwIfAborted();
    const source = await open(record, config, session, signal);
    return withAvailableTools(source, record);
  };
}

function open(
  record: ExtensionRecord,
  _config: ConfigStore,
  _session: { sessionId: string; workingDir: string },
  _signal: AbortSignal,
): Promise<ToolSource> {
  switch (record.type) {
    case 'builtin':
    case 'platform':
      return Promise.resolve(openOwn(record));
    default:
      return Promise.reject(new Error(`Unsupported extension type: ${record.type}`));
  }
}

function openOwn(record: ExtensionRecord): ToolSource {
  const name = extensionName(record);
  const timeout = typeof record['timeout'] === 'number' ? record['timeout'] : undefined;
  switch (name) {
    case 'developer':
      return openDeveloper(timeout);
    default:
      // The window enables some that this version does not have yet.
      return ownToolSource(name, []);
  }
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
