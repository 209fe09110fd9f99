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
  /** For a scheduled task at its time: fails, and the turn ends, unless its payer is signed in. */
  requireTaskPayer?: () => Promise<void>;
}
