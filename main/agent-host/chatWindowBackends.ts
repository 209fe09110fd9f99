import { homedir } from 'node:os';
import { app, dialog, shell } from 'electron';
import { normalizeExternalBackendUrl } from '../../shared/externalBackendUrl.ts';
import type { AppSettings, ExternalBackendSetting } from '../../shared/settings.ts';
import { registerExternalAcpOrigin } from '../app/contentSecurityPolicy.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { updateSettings } from '../settings/settings.ts';
import { agentSecret } from './agentServer.ts';
import { pinCertificate, type CertificatePin } from './certificatePins.ts';
import {
  checkExternalBackend,
  externalUrlFromEnvironment,
  resolveExternalBackend,
  type ExternalBackendConfig,
} from './externalServer.ts';
import { backendLeases, type BackendLease } from './leases.ts';
import { folderForWork, startLocalAgentServer, startupDiagnosticsDir } from './localAgentServer.ts';

export interface WindowBackend {
  lease: BackendLease;
  secret: string;
  workingDir: string;
  /** Null for an agent server of the window's own. */
  external: ExternalBackendConfig | null;
}

/**
 * `run again`: the user wants another try, so the caller opens the window anew with the same
 * options and the settings as they are then. `quit`: the program is quitting, or the window was
 * closed before its server had failed.
 */
export type PreparedBackend =
  | ({ next: 'open window' } & WindowBackend)
  | { next: 'run again' }
  | { next: 'quit' };

/** The setting as the content-security policy must see it: the environment comes first. */
export function externalBackendForCsp(setting: ExternalBackendSetting): ExternalBackendSetting {
  const url = externalUrlFromEnvironment();
  return url === null ? setting : { ...setting, enabled: true, url };
}

let isQuitting = false;
app.once('will-quit', () => (isQuitting = true));

/** What the page of a window must know of its agent server before it talks to it. */
export type BackendPlace = Pick<WindowBackend, 'external' | 'workingDir'>;

/** Known before the server runs, unless the window uses another one than its own. */
export async function placeOfOwnServer(
  { dir }: { dir?: string | undefined },
  settings: AppSettings,
): Promise<BackendPlace | undefined> {
  try {
    if (resolveExternalBackend(settings)) return undefined;
  } catch {
    // The user is told of it when the server is prepared.
    return undefined;
  }
  return { external: null, workingDir: await folderForWork(dir || homedir()) };
}

/**
 * Secures the agent server of a window, asking the user when it fails. By then no window of this
 * attempt may be left: `beforeAsking` closes it, or answers false when its user has done so already.
 */
export async function prepareWindowBackend(
  options: { dir?: string | undefined },
  settings: AppSettings,
  beforeAsking: () => boolean = () => true,
): Promise<PreparedBackend> {
  let external: ExternalBackendConfig | null;
  try {
    external = resolveExternalBackend(settings);
  } catch (error) {
    const message = 'The external backend environment is invalid.';
    return askAboutExternal('env', MISCONFIGURED, message, errorMessage(error));
  }
  const prepared = external
    ? await prepareExternalBackend(external, options.dir)
    : await prepareLocalBackend(options.dir || homedir(), beforeAsking);
  if (!isQuitting || prepared.next !== 'open window') return prepared;
  await backendLeases.cleanupLease(prepared.lease);
  return { next: 'quit' };
}

function quit(): PreparedBackend {
  app.quit();
  return { next: 'quit' };
}

const MISCONFIGURED = 'External Backend Misconfigured';

/** An external server that the environment asks for cannot be switched off from here. */
async function askAboutExternal(
  source: ExternalBackendConfig['source'],
  title: string,
  message: string,
  detail: string,
): Promise<PreparedBackend> {
  if (isQuitting) return { next: 'quit' };
  const buttons = source === 'env' ? ['Quit'] : ['Disable External Backend & Retry', 'Quit'];
  const cancelId = buttons.length - 1;
  const box = { type: 'error', title, message, detail, buttons, defaultId: 0, cancelId } as const;
  const { response } = await dialog.showMessageBox(box);
  if (response === cancelId) return quit();
  updateSettings((settings) => {
    settings.externalNimbreld = { ...settings.externalNimbreld, enabled: false };
  });
  return { next: 'run again' };
}

class UnusableServerError extends Error {
  readonly baseUrl: string;
  constructor(baseUrl: string, failure: string) {
    super(failure);
    this.baseUrl = baseUrl;
  }
}

async function prepareExternalBackend(
  external: ExternalBackendConfig,
  dir: string | undefined,
): Promise<PreparedBackend> {
  const { source, secret } = external;
  if (external.certFingerprint && URL.parse(external.url)?.protocol !== 'https:') {
    const message = 'Certificate fingerprint requires an HTTPS external backend URL.';
    const detail = 'Use an https:// URL or remove the configured certificate fingerprint.';
    return askAboutExternal(source, MISCONFIGURED, message, detail);
  }
  const workingDir = external.workingDir?.trim() || dir || homedir();
  try {
    const lease = await leaseExternalServer(external);
    return { next: 'open window', lease, secret, workingDir, external };
  } catch (error) {
    if (error instanceof UnusableServerError) {
      const message = `Could not connect to external backend at ${error.baseUrl}`;
      return askAboutExternal(source, 'External Backend Unreachable', message, error.message);
    }
    const message = 'The external backend URL is invalid.';
    return askAboutExternal(source, MISCONFIGURED, message, errorMessage(error));
  }
}

/** The host's certificate stays pinned for as long as the lease lasts. */
async function leaseExternalServer(external: ExternalBackendConfig): Promise<BackendLease> {
  const { secret, certFingerprint } = external;
  let pin: CertificatePin | undefined;
  try {
    const baseUrl = normalizeExternalBackendUrl(external.url);
    const { protocol, hostname } = new URL(baseUrl);
    if (protocol === 'https:') pin = pinCertificate(hostname, certFingerprint || null);
    const check = await checkExternalBackend({
      baseUrl,
      serverSecret: secret,
      pinnedHostname: certFingerprint ? hostname : null,
    });
    if (check.failure !== null) throw new UnusableServerError(baseUrl, check.failure);
    if (!check.acpUrl) throw new Error('External backend check did not resolve an ACP endpoint');
    const allowedOrigin = registerExternalAcpOrigin(check.acpUrl);
    return backendLeases.createExternal(check.acpUrl, secret, async () => {
      allowedOrigin.release();
      pin?.release();
    });
  } catch (error) {
    pin?.release();
    if (error instanceof UnusableServerError) {
      mainLog.error(`External backend check failed: ${error.message}`);
    } else {
      mainLog.error('External ACP backend is misconfigured', error);
    }
    throw error;
  }
}

async function prepareLocalBackend(
  dir: string,
  beforeAsking: () => boolean,
): Promise<PreparedBackend> {
  const start = () => startLocalAgentServer(dir);
  try {
    const server = await start();
    const lease = backendLeases.create(server, agentSecret, start);
    const { workingDir } = server;
    return { next: 'open window', lease, secret: agentSecret, workingDir, external: null };
  } catch (error) {
    // Quitting ends a server that is still starting; nobody needs to be told.
    if (isQuitting) return { next: 'quit' };
    mainLog.error('Orvane 本地服务未能启动', error);
    if (!beforeAsking()) return { next: 'quit' };
    return askAboutLocalServer(errorMessage(error));
  }
}

async function askAboutLocalServer(detail: string): Promise<PreparedBackend> {
  const { response } = await dialog.showMessageBox({
    type: 'error',
    title: 'Orvane 启动失败',
    message: '无法启动 Orvane 本地服务',
    detail,
    buttons: ['重试', '查看启动日志', '退出'],
    defaultId: 0,
    cancelId: 2,
  });
  if (response === 0) return { next: 'run again' };
  if (response === 1) await shell.openPath(startupDiagnosticsDir()).catch(() => {});
  return quit();
}
