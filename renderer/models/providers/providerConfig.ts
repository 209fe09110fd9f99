import {
  acpReadProviderConfig,
  acpSaveProviderConfig,
  type ProviderConfigKey,
  type ProviderDetails,
} from '../../agent/providers/providers.ts';
import { isMaskedValue, type MaskedValue } from '../../shell/config/config.ts';

export interface ProviderConfigValue {
  /** Typed by the user, or the default that stands in the field at first. */
  value?: string;
  /** Stored by the agent; a secret comes back masked. */
  serverValue?: string | MaskedValue;
}

/** The keys are the names of the settings. */
export type ProviderConfigValues = { readonly [name: string]: ProviderConfigValue };

/** What a new form starts with. A failed read leaves everything empty, defaults too. */
export async function loadProviderConfig({
  name,
  metadata,
}: ProviderDetails): Promise<ProviderConfigValues> {
  const fields = await acpReadProviderConfig(name).catch(() => null);
  const entries = metadata.config_keys.flatMap((key): [string, ProviderConfigValue][] => {
    const field = fields?.find((one) => one.key === key.name);
    const stored = field?.isSet ? field.value : null;
    if (typeof stored === 'string') {
      return [[key.name, { serverValue: key.secret ? { maskedValue: stored } : stored }]];
    }
    return fields && key.default !== null ? [[key.name, { value: key.default }]] : [];
  });
  return Object.fromEntries(entries);
}

/** Stored values beside what was typed before: typing is never undone. */
export function withLoadedValues(
  typed: ProviderConfigValues,
  loaded: ProviderConfigValues,
): ProviderConfigValues {
  const merged = Object.entries(loaded).map(([name, value]) => [
    name,
    { ...value, ...typed[name] },
  ]);
  return { ...typed, ...Object.fromEntries(merged) };
}

/** What would be stored now: a masked secret is no value and stays where it is. */
export function valueToSave({ value, serverValue }: ProviderConfigValue = {}): string | undefined {
  return value ?? (typeof serverValue === 'string' ? serverValue : undefined);
}

/** The settings without which the provider cannot work and for which there is no value. */
export function findMissingKeys(
  keys: readonly ProviderConfigKey[],
  values: ProviderConfigValues,
): string[] {
  const isMissing = ({ value, serverValue }: ProviderConfigValue = {}) => {
    const stored = isMaskedValue(serverValue) ? serverValue.maskedValue : serverValue;
    return !value && !stored;
  };
  return keys.flatMap(({ name, required }) => (required && isMissing(values[name]) ? [name] : []));
}

export function fieldsToSave(keys: readonly ProviderConfigKey[], values: ProviderConfigValues) {
  return keys.flatMap(({ name }) => {
    const value = valueToSave(values[name]);
    return value ? [{ key: name, value }] : [];
  });
}

export async function saveProviderConfigValues(
  { name, metadata }: ProviderDetails,
  values: ProviderConfigValues,
): Promise<void> {
  await acpSaveProviderConfig(name, fieldsToSave(metadata.config_keys, values));
}

export function groupConfigKeys(keys: readonly ProviderConfigKey[]): {
  main: readonly ProviderConfigKey[];
  optional: readonly ProviderConfigKey[];
} {
  const isMain = (key: ProviderConfigKey) => key.primary || (key.required && key.default === null);
  const main = keys.filter(isMain);
  if (main.length === 0) return { main: keys, optional: [] };
  return { main, optional: keys.filter((key) => !isMain(key)) };
}

export const isSwitchKey = (key: ProviderConfigKey): boolean =>
  /^(true|false)$/i.test(key.default ?? '');

export function isSwitchedOn(key: ProviderConfigKey, value: ProviderConfigValue = {}): boolean {
  return (valueToSave(value) || key.default)?.toLowerCase() === 'true';
}

/** "AWS_REGION" is "AWS Region". */
export function formatConfigKeyTitle(text: string): string {
  const abbreviations = new Set(['api', 'aws', 'gcp']);
  const words = text.toLowerCase().split('_');
  const titles = words.map((word) =>
    abbreviations.has(word) ? word.toUpperCase() : word.slice(0, 1).toUpperCase() + word.slice(1),
  );
  return titles.join(' ').trim();
}

/** A setting is often named after its provider, which the form shows already. */
export function dropProviderName(keyName: string, providerName: string): string {
  const prefix = `${providerName.toUpperCase().replace('-', '_')}_`;
  const name = keyName.toUpperCase();
  return name.startsWith(prefix) ? name.slice(prefix.length) : name;
}
