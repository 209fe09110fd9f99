import type { ConfigStore, ProviderDirectory } from '../contracts.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';

export interface TurnServices {
  store: SessionStore;
  config: ConfigStore;
  providers: ProviderDirectory;
}
