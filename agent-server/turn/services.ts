import type { ConfigStore, ProviderDirectory } from '../contracts.ts';
import type { Locks } from '../sessions/locks.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';

export interface TurnServices {
  store: SessionStore;
  locks: Locks;
  config: ConfigStore;
  providers: ProviderDirectory;
}
