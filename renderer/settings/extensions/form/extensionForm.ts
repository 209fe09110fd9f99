import type { ExtensionConfig } from '../../../agent/extensions/extensions.ts';
import { parseCommandLine, quoteCommandLine } from './commandLine.ts';

/** Stands for a secret that the agent holds; its value never comes to the form. */
export const SECRET_MASK = '••••••••';
export const DEFAULT_TIMEOUT_SECONDS = 300;

export interface ExtensionFormRow {
  key: string;
  value: string;
  /** The value was entered in this form. */
  isEdited: boolean;
  /** The secret that holds the value of a header. */
  storedAs?: string;
}

type HttpExtension = Extract<ExtensionConfig, { type: 'streamable_http' }>;

/** An extension as it is edited: the command as one line, variables and headers as rows. */
export interface ExtensionFormData extends Pick<
  HttpExtension,
  'available_tools' | 'socket' | 'client_id' | 'client_secret_key' | 'scopes'
> {
  name: string;
  description: string;
  type: 'stdio' | 'streamable_http' | 'builtin';
  cmd?: string | undefined;
  endpoint?: string | undefined;
  enabled?: boolean | undefined;
  /** Seconds; a text while it is typed. */
  timeout?: number | string | undefined;
  envVars: readonly ExtensionFormRow[];
  headers: readonly ExtensionFormRow[];
  installation_notes?: string | undefined;
}

export type EditableExtension = ExtensionConfig &
  Pick<ExtensionFormData, 'enabled' | 'installation_notes'>;

export const isMasked = (row: ExtensionFormRow): boolean =>
  row.value === SECRET_MASK && !row.isEdited;

export function createEmptyExtensionForm(): ExtensionFormData {
  return {
    name: '',
    description: '',
    type: 'stdio',
    cmd: '',
    endpoint: '',
    enabled: true,
    timeout: DEFAULT_TIMEOUT_SECONDS,
    envVars: [],
    headers: [],
  };
}

function toRows(values: Record<string, string> | undefined, isEdited: boolean) {
  return Object.entries(values ?? {}).map(([key, value]) => ({ key, value, isEdited }));
}

export function extensionConfigToForm(config: EditableExtension): ExtensionFormData {
  const form: ExtensionFormData = {
    name: config.name,
    description: config.description ?? '',
    type: config.type === 'platform' ? 'stdio' : config.type,
    enabled: config.enabled,
    timeout: config.type === 'platform' ? undefined : (config.timeout ?? undefined),
    envVars: [],
    headers: [],
    installation_notes: config.installation_notes,
    available_tools: config.available_tools,
  };
  if (config.type === 'builtin' || config.type === 'platform') return form;
  const stored = (config.env_keys ?? []).map((key) => ({
    key,
    value: SECRET_MASK,
    isEdited: false,
  }));
  const envVars = [...toRows(config.envs, true), ...stored];
  if (config.type === 'stdio') {
    return { ...form, envVars, cmd: quoteCommandLine(config.cmd, config.args) };
  }
  const { uri: endpoint, socket, client_id, client_secret_key, scopes } = config;
  const headers = toRows(config.headers, false);
  return { ...form, envVars, headers, endpoint, socket, client_id, client_secret_key, scopes };
}

/** What the field shows: an emptied one falls back to the default. */
export const workingTimeout = (form: ExtensionFormData): number | string =>
  form.timeout || DEFAULT_TIMEOUT_SECONDS;

/** The record names its variables; their values are stored apart, as secrets. */
export function formToExtensionConfig(form: ExtensionFormData): ExtensionConfig {
  const { type, description, available_tools, socket, client_id, client_secret_key, scopes } = form;
  // A list of extensions in which one has a fraction here cannot be read any more.
  const timeout = Math.ceil(Number(workingTimeout(form)));
  const common = { name: form.name.trim(), description, timeout, available_tools };
  const env_keys = form.envVars.map(({ key }) => key).filter(Boolean);
  if (type === 'builtin') return { type, ...common };
  if (type === 'stdio') return { type, ...common, ...parseCommandLine(form.cmd ?? ''), env_keys };
  const filled = form.headers.filter(({ key, value }) => key && value);
  const headers = Object.fromEntries(filled.map(({ key, value }) => [key, value]));
  const uri = form.endpoint?.trim() ?? '';
  return { type, ...common, uri, env_keys, headers, socket, client_id, client_secret_key, scopes };
}

/** The values that were entered in this form, by the name to store them under. */
export function enteredSecrets({ envVars }: ExtensionFormData): Record<string, string> {
  const entered = envVars.filter(({ key, isEdited }) => key && isEdited);
  return Object.fromEntries(entered.map(({ key, value }) => [key, value]));
}
