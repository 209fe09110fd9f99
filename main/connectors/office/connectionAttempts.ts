/** The connections that are being made right now, and how the last ones failed. */
import { onAccountSwitch } from '../../cloud/accountSwitch.ts';
import type { OfficeConnectorId } from './officeConnectors.ts';
import type { LoginProgress } from './programs/loginOfficeCli.ts';

export interface OfficeConnectionAttempt extends LoginProgress {
  abort: () => void;
  /** Set while the user agrees on a page of Tencent Docs. */
  tencent?: { code: string; isVerifying: boolean; close: () => void };
}

/** Keyed by connector and owner. */
const attempts = new Map<string, OfficeConnectionAttempt>();
const errors = new Map<string, string>();

const keyOf = (connector: OfficeConnectorId, owner: string) => `${connector}:${owner}`;

export const findAttempt = (connector: OfficeConnectorId, owner: string) =>
  attempts.get(keyOf(connector, owner));

export const findConnectionError = (connector: OfficeConnectorId, owner: string) =>
  errors.get(keyOf(connector, owner));

export function setConnectionError(
  connector: OfficeConnectorId,
  owner: string,
  message: string | undefined,
): void {
  if (message === undefined) errors.delete(keyOf(connector, owner));
  else errors.set(keyOf(connector, owner), message);
}

/** Forgets how the last attempt failed. */
export function beginAttempt(
  connector: OfficeConnectorId,
  owner: string,
  message: string,
): OfficeConnectionAttempt {
  const controller = new AbortController();
  const attempt: OfficeConnectionAttempt = {
    signal: controller.signal,
    abort: () => controller.abort(),
    message,
    url: undefined,
  };
  setConnectionError(connector, owner, undefined);
  attempts.set(keyOf(connector, owner), attempt);
  return attempt;
}

export const endAttempt = (connector: OfficeConnectorId, owner: string): void =>
  void attempts.delete(keyOf(connector, owner));

/** Whether somebody else is connecting the same service on this computer. */
export function isOtherConnecting(connector: OfficeConnectorId, owner: string): boolean {
  const own = keyOf(connector, owner);
  return [...attempts.keys()].some((key) => key !== own && key.startsWith(`${connector}:`));
}

/** Ends running programs and open pages, and stores nothing. */
export function abortOfficeOperations(): void {
  for (const attempt of attempts.values()) attempt.abort();
  errors.clear();
}

onAccountSwitch(abortOfficeOperations);
