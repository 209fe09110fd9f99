import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { endOrphanedGroups } from '../../agent-server/extensions/processGroup.ts';
import { expertRoles } from '../../shared/expertRoles.ts';
import { broadcastEvent } from '../bridge/events.ts';
import { serviceOrigin } from '../cloud/serviceOrigin.ts';
import { isFolder } from '../lib/fileIdentity.ts';
import { mainLog } from '../lib/log.ts';
import { agentSecret, startAgentServer, type AgentServerHandle } from './agentServer.ts';
import { pinCertificate } from './certificatePins.ts';
import { systemProxyRelay } from './proxy.ts';
import { markVisionModels } from './providerFiles.ts';
import { cachedLoginShellPath } from './shellPath.ts';
import { startChannelsBridge, startKnowledgeBridge } from './toolBridges.ts';
import { toolsFolder } from './toolsFolder.ts';

/** One for each expert role besides the director, who hands out the work. */
const DEFAULT_SUBAGENTS = String(Object.keys(expertRoles).length - 1);

// A login shell may take half a second: ask it while the windowing layer comes up.
app.once('will-finish-launching', () => void cachedLoginShellPath(mainLog));

export function agentRootFolder(): string {
  return join(app.getPath('userData'), 'agent');
}

export function startupDiagnosticsDir(): string {
  return join(app.getPath('userData'), 'logs', 'startup');
}

/** Where the folder is gone the home folder serves: old chats stay readable, a lost agent returns. */
export const folderForWork = async (folder: string): Promise<string> =>
  (await isFolder(folder)) ? folder : homedir();

/** Starts the agent server of one chat window; its certificate stays pinned until it is stopped. */
export async function startLocalAgentServer(workingDir: string): Promise<AgentServerHandle> {
  const agentRoot = agentRootFolder();
  await mkdir(agentRoot, { recursive: true, mode: 0o700 });
  markVisionModels(agentRoot);
  const [loginShellPath, knowledgeBridge, channelsBridge, proxyRelay] = await Promise.all([
    cachedLoginShellPath(mainLog),
    startKnowledgeBridge(),
    startChannelsBridge(),
    systemProxyRelay(),
  ]);
  const keepsSecretsInFile = existsSync(join(agentRoot, 'config', 'secrets.yaml'));
  const handle = await startAgentServer({
    serverSecret: agentSecret,
    dir: await folderForWork(workingDir),
    ownFolder: agentRoot,
    tls: true,
    loginShellPath,
    isPackaged: app.isPackaged,
    ...(app.isPackaged && { resourcesPath: process.resourcesPath }),
    logger: mainLog,
    diagnosticsDir: startupDiagnosticsDir(),
    env: {
      NIMBREL_PATH_ROOT: agentRoot,
      NIMBREL_MAX_CONCURRENT_SUBAGENTS:
        process.env['NIMBREL_MAX_CONCURRENT_SUBAGENTS'] || DEFAULT_SUBAGENTS,
      ORVANE_KNOWLEDGE_BRIDGE: knowledgeBridge,
      ORVANE_CHANNELS_BRIDGE: channelsBridge,
      ORVANE_SERVICE_ORIGIN: serviceOrigin,
      ORVANE_PROXY_RELAY: proxyRelay,
      ORVANE_TOOLS_FOLDER: toolsFolder(),
      NIMBREL_DISABLE_KEYRING: keepsSecretsInFile ? '1' : undefined,
      // The file's secrets move to the keychain, unless the user has turned it off.
      ORVANE_TAKE_OVER_SECRETS:
        keepsSecretsInFile && !process.env['NIMBREL_DISABLE_KEYRING'] ? '1' : undefined,
    },
  });
  const { certFingerprint } = handle;
  if (!certFingerprint) {
    await handle.cleanup();
    throw new Error('Orvane 本地服务未返回证书指纹');
  }
  const pin = pinCertificate('127.0.0.1', certFingerprint);
  const cleanup = async () => {
    await handle.cleanup().finally(() => pin.release());
    // Windows ends a program without letting it end what it has started.
    if (process.platform === 'win32') await endOrphanedGroups(agentRoot);
    broadcastEvent('agent-server-ended', []);
  };
  return { ...handle, cleanup };
}
