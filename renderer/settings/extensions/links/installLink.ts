/*
 * Turns an install link into an extension config, judges it against the allowlist and installs it.
 * parseExtensionInstallLink reads the text once, and the object it returns serves display,
 * classification and install alike. Classification only picks the kind of question; the checks
 * that refuse a link run at install, before anything is added. An extension without variables or
 * headers is added directly, and one that has some goes to the form instead.
 */
import { desktopBridge } from '../../../agent/bridge.ts';
import type { SetView } from '../../../agent/views.ts';
import { defineMessages, formatText } from '../../../shell/i18n.ts';
import { toastService } from '../../../shell/toasts/toasts.ts';
import type { ExtensionStore } from '../extensionChanges.ts';
import { DEFAULT_TIMEOUT_SECONDS, type EditableExtension } from '../form/extensionForm.ts';
import { isWebAddress } from '../form/formChecks.ts';
import { findCodeArgument } from './codeInArguments.ts';

/**
 * Compared exactly, so a path such as "/usr/bin/npx" is refused.
 */
const extensionInstallCommands = ['cu', 'docker', 'jbang', 'npx', 'uvx', 'nimbrel', 'npx.cmd'];

/** A link is read once: what is shown is also what is checked and installed. */
export interface InstallLink {
  protocol: string;
  config: EditableExtension;
  /** The address, or the command with its arguments. */
  command: string;
}

export type InstallKind = 'trusted' | 'untrusted' | 'blocked' | 'policy-error';

/** A link must not bring lines of its own into the question, nor turn the text around. */
const asOneLine = (text: string): string => text.replaceAll(/[\s\p{Cc}\p{Cf}]+/gu, ' ').trim();

/** Two arguments must not read like one, nor one like two. */
const asOneWord = (arg: string) => (/[\s"]|^$/.test(arg) ? JSON.stringify(arg) : arg);

/**
 * Splits at the first "=" only: "A=b=c" gives "A" and "b=c", and "A" alone gives an empty value.
 */
function splitPair(pair: string): [name: string, value: string] {
  const [name = '', ...rest] = pair.split('=');
  return [name, rest.join('=')];
}

/**
 * Header values may be encoded once more inside the query. A value that is no valid encoding, such
 * as "5%", is kept as it is and does not make the link fail.
 */
function decodeHeaderValue(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return value;
  }
}

export function parseExtensionInstallLink(link: string): InstallLink {
  // Throws when the text is no URL. The query values are already decoded once here.
  const { protocol, searchParams: query } = new URL(link);
  // Pairs without a name are dropped. When a name comes twice, the later pair wins in the objects
  // built from them.
  const pairs = (parameter: string) =>
    query
      .getAll(parameter)
      .map(splitPair)
      .filter(([name]) => name);
  // parseInt takes leading digits, so "30s" gives 30; a missing, zero or negative timeout gets the
  // default.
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
  // This text is for showing and matching. The config keeps the arguments apart, so the quoting
  // never reaches the program.
  const command = [cmd, ...args.map(asOneWord)].join(' ').trim();
  return { protocol, command, config: { type: 'stdio', ...common, cmd, args } };
}

/** Behind the name of a package a version may follow, but no other source for it. */
const restOfPackage = /^(?:(?:@|==|:)[\w.^~-]+)?(?=\s|$)/;
const restOfScope = /^[\w./-]*(?:(?:@|==|:)[\w.^~-]+)?(?=\s|$)/;

/** An entry stands for whole words of a command, and for whole parts of an address. */
function isAllowedBy(entry: string, { command, config }: InstallLink): boolean {
  const isAddress = config.type === 'streamable_http';
  // Addresses are compared in normalized form, so ".." is resolved and the host is in lower case
  // before the prefix test. Commands stay as written.
  const plain = (text: string) => (isAddress && URL.parse(text)?.href) || text;
  const allowed = plain(entry);
  if (!plain(command).startsWith(allowed)) return false;
  const rest = plain(command).slice(allowed.length);
  if (isAddress) return /[/?#&=]$/.test(allowed) || /^(?:[/?#&]|$)/.test(rest);
  return (allowed.endsWith('/') ? restOfScope : restOfPackage).test(rest);
}

export async function classifyInstallLink(link: InstallLink): Promise<InstallKind> {
  try {
    // The warning mode comes first: every link is then untrusted but installable, and the list is
    // not asked for.
    if (desktopBridge.getConfig().NIMBREL_ALLOWLIST_WARNING === true) return 'untrusted';
    const allowed = await desktopBridge.getAllowedExtensions();
    // A missing list allows every link, while an empty one blocks them all.
    return !allowed || allowed.some((entry) => isAllowedBy(entry, link)) ? 'trusted' : 'blocked';
  } catch (error) {
    console.error('Error checking allowlist:', error);
    return 'policy-error';
  }
}

/**
 * Answers the first reason to refuse, or undefined. The name needs no trimming here, as parsing
 * has done that.
 */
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
  // Even an allowed command is refused when its arguments would make it run code from the link.
  const code = findCodeArgument(cmd, args);
  if (code === undefined) return undefined;
  // Only the option is named, so "--call=calc" becomes "--call"; the s flag also drops a value
  // that spans lines.
  const option = asOneLine(code.replace(/=.*/s, ''));
  return ['Security Risk', `${cmd} with ${option} argument can lead to code injection`];
}

/**
 * Names alone count: a variable whose value is still empty is just what sends the user to the
 * form.
 */
function needsValues(config: EditableExtension): boolean {
  const values = {
    ...('envs' in config && config.envs),
    ...('headers' in config && config.headers),
  };
  return Object.keys(values).length > 0;
}

const messages = defineMessages({
  installed: { id: 'extensionChanges.installed', defaultMessage: 'Extension Installed' },
  installedHint: {
    id: 'extensionChanges.installedHint',
    defaultMessage:
      '{name} extension has been installed successfully. Start a new chat session to use it.',
  },
});

/** Adds the extension, or leads to the form when it needs values. Fails when the link is refused. */
export async function installExtensionFromDeepLink(
  link: InstallLink,
  addExtension: ExtensionStore['addExtension'],
  setView: SetView,
): Promise<void> {
  const refusal = findRefusal(link);
  if (refusal) {
    // shouldThrow makes the error reach the caller, and the code below relies on it: without the
    // throw a refused link would go on to be added.
    const [title, reason] = refusal;
    toastService.handleError(title, `Failed to install extension: ${reason}`, {
      shouldThrow: true,
    });
  }
  const { config } = link;
  const showEnvVars = needsValues(config);
  if (!showEnvVars) {
    // Awaited, so a failed add shows neither the success toast nor the extensions view.
    await addExtension(config.name, config, true);
    toastService.success({
      title: formatText(messages.installed),
      msg: formatText(messages.installedHint, { name: config.name }),
    });
  }
  setView('extensions', { deepLinkConfig: config, showEnvVars });
}
