import { getAcpClient } from '../../agent/connection/acpConnection.ts';

/** What a secret reads as; it never comes to the window in the clear. */
export interface MaskedValue {
  maskedValue: string;
}

export function isMaskedValue(value: unknown): value is MaskedValue {
  return (
    typeof value === 'object' &&
    value !== null &&
    'maskedValue' in value &&
    typeof value.maskedValue === 'string'
  );
}

/** True when the secret is set. */
export function hasMaskedValue(value: unknown): boolean {
  return isMaskedValue(value) && value.maskedValue !== '';
}

/** Null when the key is not set. */
export async function readConfig(key: string, isSecret = false): Promise<unknown> {
  const { nimbrel } = await getAcpClient();
  const { value } = await nimbrel.configRead_unstable({ key, isSecret });
  return isSecret && typeof value === 'string' ? { maskedValue: value } : (value ?? null);
}

export async function upsertConfig(key: string, value: unknown, isSecret = false): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.configUpsert_unstable({ key, value, isSecret });
}

export async function removeConfig(key: string, isSecret: boolean): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.configRemove_unstable({ key, isSecret });
}

export async function readAllConfig(): Promise<Readonly<Record<string, unknown>>> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.configReadAll_unstable({})).config;
}
