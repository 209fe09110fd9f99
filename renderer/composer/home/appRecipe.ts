import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { acpReadDefaults } from '../../agent/providers/providers.ts';
import { encodeRecipe } from '../../agent/recipes/recipe.ts';
import {
  type AppEntry,
  composeAppInstructions,
  resolveAppEntry,
  resolveAppSkills,
} from '../skills/appInstructions.ts';

/** Whether the cloud keeps the app's instructions, so that its own model needs only their name. */
const isKeptInCloud = ({ marketPrompt, instructionSize }: AppEntry) =>
  marketPrompt !== undefined || instructionSize !== undefined;

/**
 * What a new session for the app is told, in the form of a recipe link. `message` is the first one;
 * `enabled` names the extensions that the session will have.
 */
export async function encodeAppRecipe(
  app: AppEntry,
  message: string,
  enabled: readonly string[],
): Promise<string> {
  const isCloud = isKeptInCloud(app) && isCloudProvider((await acpReadDefaults()).providerId ?? '');
  const entry = await resolveAppEntry(app, isCloud);
  const chosen = await resolveAppSkills(entry, message, undefined, isCloud);
  const skills = entry.skills.filter((id) => chosen.some((skill) => skill.id === id));
  return encodeRecipe(composeAppInstructions({ ...entry, skills }, chosen, enabled));
}
