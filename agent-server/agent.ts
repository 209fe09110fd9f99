import type { WebSocket } from 'ws';
import { configMethods } from './config/methods.ts';
import { openConfigStore } from './config/store.ts';
import { extensionOpener } from './extensions/openExtension.ts';
import { openProviders } from './models/directory.ts';
import { providerMethods } from './models/methods.ts';
import { recipeMethods } from './recipes/methods.ts';
import type { MethodTable } from './seams.ts';
import { serveClient } from './server/acpAgent.ts';
import { Database, databasePath } from './sessions/database.ts';
import { Locks } from './sessions/locks.ts';
import { sessionMethods } from './sessions/sessionMethods.ts';
import { SessionStore } from './sessions/sessionStore.ts';
import { Sessions } from './sessions/sessions.ts';

export interface Agent {
  connect(socket: WebSocket): void;
  /** Ends turns with their tools and closes the database. */
  close(): Promise<void>;
}

/** Puts the parts together over the data folder `root`. */
export function openAgent(root: string): Agent {
  const database = new Database(databasePath(root));
  const store = new SessionStore(database);
  const config = openConfigStore(root);
  const providers = openProviders(root, config);
  const openExtension = extensionOpener(config);
  const locks = new Locks(database);
  const sessions = new Sessions({ store, locks, config, providers, openExtension });
  const methods: MethodTable = {
    ...sessionMethods(sessions, store),
    ...configMethods(config),
    ...providerMethods(providers),
    ...recipeMethods,
  };
  return {
    connect: (socket) => serveClient({ sessions, store, methods }, socket),
    async close() {
      await sessions.closeAll();
      database.close();
    },
  };
}
