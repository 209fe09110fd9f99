import { desktopBridge } from '../../../agent/bridge.ts';
import type { SetView } from '../../../agent/views.ts';
import { toastService } from '../../../shell/toasts/toasts.ts';
import type { ExtensionStore } from '../extensionChanges.ts';
import { DEFAULT_TIMEOUT_SECONDS, type EditableExtension } from '../form/extensionForm.ts';
import { isWebAddress } from '../form/formChecks.ts';

const extensionInstallCommands = ['cu', 'docker', 'jbang', 'npx', 'uvx', 'nimbrel', 'npx.cmd'];

/** Read once, so that the same values are shown, checked against the allow list and installed. */
export interface InstallLink {
  protocol: string;
  config: EditableExtension;
  /** The address, or the command with its arguments. */
  command: string;
}

export type InstallKind = 'trusted' | 'untrusted' | 'blocked' | 'policy-error';

/** A link must not bring lines of its own into the question, nor turn the text around. */
export const asOneLine = (text: string): string =>
  text.replaceAll(/[\s\p{Cc}\p{Cf}]+/gu, ' ').trim();

function splitPair(pair: string): [name: string, value: string] {
  const [name = '', ...rest] = pair.split('=');
  return [name, rest.join('=')];
}

function decodeHeaderValue(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return value;
  }
}

export function parseExtensionInstallLink(link: string): InstallLink {
  const { protocol, searchParams: query } = new URL(link);
  const pairs = (parameter: string) =>
    query
      .getAll(parameter)
      .map(splitPair)
      .filter(([name]) => name);
  const seconds = Number.parseInt(query.get('timeout') ?? '', 10);
  const common = {
    name: asOneLine(query.get('name') ?? ''),
    description: query.get('description') ?? '',
    timeout: Number.isSafeInteger(seconds) && seconds > 0 ? seconds : DEFAULT_TIMEOUT_SECONDS,
    // A link only names its variables; the user enters their values.
    envs: Object.fromEntries(pairs('env').map(([name]) => [name, ''])),
    installation_notes: query.get('installation_notes') ?? undefined,
  };
  const uri = query.get('url');
  if (uri) {
    const headers = Object.fromEntries(
      pairs('header').map(([name, value]) => [name, decodeHeaderValue(value)]),
    );
    return { protocol, command: uri, config: { type: 'streamable_http', ...common, uri, headers } };
  }
  const cmd = query.get('cmd') ?? '';
  const args = query.getAll('arg');
  const command = [cmd, ...args].join(' ').trim();
  return { protocol, command, config: { type: 'stdio', ...common, cmd, args } };
}

export async function classifyInstallLink({ command }: InstallLink): Promise<InstallKind> {
  try {
    if (desktopBridge.getConfig().NIMBREL_ALLOWLIST_WARNING === true) return 'untrusted';
    const allowed = await desktopBridge.getAllowedExtensions();
    return !allowed || allowed.some((prefix) => command.startsWith(prefix)) ? 'trusted' : 'blocked';
  } catch (error) {
    console.error('Error checking allowlist:', error);
    return 'policy-error';
  }
}

function findRefusal({
  protocol,
  config,
}: InstallLink): [title: string, reason: string] | undefined {
  if (protocol !== 'orvane:' && protocol !== 'nimbrel:') {
    return ['Invalid Protocol', 'Invalid protocol: URL must use the orvane:// scheme'];
  }
  if (!config.name) return ['Missing Field', "The link is missing required field 'name'"];
  if (config.type === 'streamable_http' && !isWebAddress(config.uri)) {
    return ['Invalid Address', 'The address must begin with http:// or https://'];
  }
  if (config.type !== 'stdio') return undefined;
  const { cmd, args = [] } = config;
  if (!extensionInstallCommands.includes(cmd)) {
    const allowed = extensionInstallCommands.join(', ');
    return ['Invalid Command', `Invalid command: ${asOneLine(cmd)}. Only ${allowed} are allowed.`];
  }
  if (cmd.startsWith('npx') && args.some((arg) => /^(-c|--call)(=|$)/.test(arg))) {
    return ['Security Risk', 'npx with -c argument can lead to code injection'];
  }
  return undefined;
}

function needsValues(config: EditableExtension): boolean {
  const values = {
    ...('envs' in config && config.envs),
    ...('headers' in config && config.headers),
  };
  return Object.keys(values).length > 0;
}

/** Adds the extension, or leads to the form when it needs values. Fails when the link is refused. */
export async function installExtensionFromDeepLink(
  link: InstallLink,
  addExtension: ExtensionStore['addExtension'],
  setView: SetView,
): Promise<void> {
  const refusal = findRefusal(link);
  if (refusal) {
    const [title, reason] = refusal;
    toastService.handleError(title, `Failed to install extension: ${reason}`, {
      shouldThrow: true,
    });
  }
  const { config } = link;
  const showEnvVars = needsValues(config);
  if (!showEnvVars) {
    await addExtension(config.name, config, true);
    toastService.success({
      title: 'Extension Installed',
      msg: `${config.name} extension has been installed successfully. Start a new chat session to use it.`,
    });
  }
  setView('extensions', { deepLinkConfig: config, showEnvVars });
}
