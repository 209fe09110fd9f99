import type { ConfigStore, ProviderDirectory } from '../contracts.ts';
import type { RecipeCommands } from '../recipes/recipeCommands.ts';
import type { Locks } from '../sessions/locks.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';

export interface TurnServices {
  store: SessionStore;
  locks: Locks;
  config: ConfigStore;
  providers: ProviderDirectory;
  /** Without them no message starts a recipe. */
  recipeCommands?: RecipeCommands;
  /** Fails when a task runs at its time and its payer is not signed in; the turn ends. */
  requireTaskPayer?: () => Promise<void>;
}
