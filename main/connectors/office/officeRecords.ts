/** What this computer keeps of the office connectors, sealed by the system's secure storage. */
import { hash } from 'node:crypto';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import { readSecureStore, secureStorePath, writeSecureStore } from '../../cloud/secureStore.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { isTencentDocsToken } from '../tencentDocs/authorization.ts';
import type { OfficeConnectorId } from './officeConnectors.ts';

const connectionPath = (owner: string, connector: OfficeConnectorId) =>
  secureStorePath(owner, `-office-${connector}`);
const expiryPath = (owner: string) => secureStorePath(owner, '-office-tencent-docs-expired');
/** The whole computer has one, as it has one login of the KDocs tool. */
const kdocsOwnerPath = () => secureStorePath('orvane-device', '-office-kdocs-owner');

const forget = (path: string) => rm(path, { force: true });

/** A connector is connected while its record exists. */
export async function hasConnection(owner: string, connector: OfficeConnectorId): Promise<boolean> {
  return (await readSecureStore(connectionPath(owner, connector))) !== null;
}

/** `record` holds the token of Tencent Docs; the others' logins are their tools'. */
export function writeConnection(
  owner: string,
  connector: OfficeConnectorId,
  record: { token?: string } = {},
): Promise<void> {
  return writeSecureStore(connectionPath(owner, connector), record);
}

export const forgetConnection = (owner: string, connector: OfficeConnectorId): Promise<void> =>
  forget(connectionPath(owner, connector));

const fieldOf = async (path: string, name: string): Promise<unknown> => {
  const record = await readSecureStore(path);
  return isObject(record) ? (record as JsonObject)[name] : undefined;
};

export async function readTencentToken(owner: string): Promise<string | undefined> {
  const token = await fieldOf(connectionPath(owner, 'tencent-docs'), 'token');
  return isTencentDocsToken(token) ? token : undefined;
}

export const markTencentTokenExpired = (owner: string, token: string): Promise<void> =>
  writeSecureStore(expiryPath(owner), { fingerprint: hash('sha256', token) });

export const forgetTencentExpiry = (owner: string): Promise<void> => forget(expiryPath(owner));

export async function isTencentTokenExpired(owner: string, token: string): Promise<boolean> {
  return (await fieldOf(expiryPath(owner), 'fingerprint')) === hash('sha256', token);
}

/**
 * Whose login the KDocs tool of this computer holds. A record that nobody can read, such as that of
 * another computer, names nobody: it must not keep anybody from connecting or disconnecting.
 */
export async function readKdocsOwner(): Promise<string | undefined> {
  const owner = await fieldOf(kdocsOwnerPath(), 'owner').catch(() => undefined);
  return typeof owner === 'string' ? owner : undefined;
}

export const writeKdocsOwner = (owner: string): Promise<void> =>
  writeSecureStore(kdocsOwnerPath(), { owner });

export const forgetKdocsOwner = (): Promise<void> => forget(kdocsOwnerPath());
