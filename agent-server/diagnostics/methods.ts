import { glob, readFile } from 'node:fs/promises';
import { arch, platform, release } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import manifest from '../../package.json' with { type: 'json' };
import { coreBridgeSecrets } from '../config/coreBridges.ts';
import { isSecretName } from '../config/environment.ts';
import { extensionName } from '../config/records.ts';
import type { WritableConfigStore } from '../config/store.ts';
import type { MethodTable } from '../contracts.ts';
import { CustomProviders } from '../models/customProviders.ts';
import { exportJson } from '../sessions/exchange.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { Session, SessionStore } from '../sessions/sessionStore.ts';
import { modelLogs } from '../turn/modelLog.ts';
import { findSecrets, hideInSettings, secretHider } from './secretHider.ts';

const MOST_SERVER_LOGS = 5;

const request = z.object({
  sessionId: z.string().min(1),
  level: z.enum(['summary', 'full']).default('summary'),
});

function describeSystem({ extensions, provider, model }: Session) {
  return {
    os: platform(),
    os_version: release(),
    architecture: arch(),
    app_version: manifest.version,
    enabled_extensions: extensions.map(({ record }) => extensionName(record)),
    provider,
    model,
  };
}

/** Latest first: their names begin with their time. */
async function readServerLogs(root: string): Promise<{ path: string; content: string }[]> {
  const folder = join(root, 'state', 'logs', 'cli');
  const paths: string[] = [];
  for await (const path of glob('*/*.log', { cwd: folder })) paths.push(path);
  const latest = paths.toSorted().toReversed().slice(0, MOST_SERVER_LOGS);
  return Promise.all(
    latest.map(async (path) => ({ path, content: await readFile(join(folder, path), 'utf8') })),
  );
}

/** Every secret of which this program can know that it is one. */
async function gatherSecrets(root: string, config: WritableConfigStore, session: Session) {
  const names = [
    ...(await config.storedSecrets()),
    ...Object.keys(process.env).filter(isSecretName),
  ];
  const values = await Promise.all(names.map((name) => config.secret(name)));
  const settings = [
    await config.readAll(),
    await new CustomProviders(root).list(),
    session.extensions,
  ];
  const secrets = [
    ...values,
    ...names.map((name) => process.env[name]),
    ...coreBridgeSecrets(),
    ...findSecrets(settings),
  ];
  return secrets.filter((secret) => secret !== undefined);
}

export function diagnosticsMethods(
  root: string,
  sessions: Sessions,
  store: SessionStore,
  config: WritableConfigStore,
): MethodTable {
  return {
    async 'diagnostics/get'(params) {
      const { sessionId, level } = request.parse(params);
      const session = sessions.stored(sessionId);
      const system = describeSystem(session);
      if (level === 'summary') return { report: { system } };
      const hide = secretHider(await gatherSecrets(root, config, session));
      const hidden = (value: unknown): unknown => JSON.parse(JSON.stringify(value, hide));
      sessions.saveAnswer(sessionId);
      const report = {
        system,
        session: hidden(JSON.parse(exportJson(session, store.messages(sessionId)))),
        config: hideInSettings(await config.readAll(), hide),
        logs: { llm: modelLogs(sessionId, hide), server: hidden(await readServerLogs(root)) },
      };
      return { report };
    },
  };
}
