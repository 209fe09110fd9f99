import { basename, dirname } from 'node:path';
import { z } from 'zod';
import type { ConfigStore, MethodTable } from '../contracts.ts';
import type { JobStore } from '../schedules/jobStore.ts';
import { consentRecord } from '../schedules/methods.ts';
import { isoTime } from '../sessions/sessionInfo.ts';
import { readPayer } from '../turn/onePayer.ts';
import { readDigest, readSubRecipes } from './prepareRecipe.ts';
import { decodeRecipe, encodeRecipe, recipeRecord, unattendedValues } from './recipe.ts';
import type { RecipeCommands } from './recipeCommands.ts';
import type { RecipeLibrary } from './recipeLibrary.ts';
import { needsWarning } from './scanRecipe.ts';
import { parseRecipe, recipeToYaml } from './recipeText.ts';

const ofRecipe = z.object({ id: z.string() });

/** `scheduled` lets the scheduler look at once. */
export function recipeMethods(
  library: RecipeLibrary,
  commands: RecipeCommands,
  jobs: JobStore,
  config: ConfigStore,
  scheduled: () => void,
): MethodTable {
  const forget = (id: string) => {
    jobs.scheduleRecipe(id, null);
    commands.set(id, null);
  };
  return {
    async 'recipes/encode'({ recipe }) {
      return { deeplink: encodeRecipe(recipe) };
    },
    async 'recipes/decode'(params) {
      return { recipe: decodeRecipe(z.object({ deeplink: z.string() }).parse(params).deeplink) };
    },
    /**
     * Also tells what the files of the sub-recipes say; a saved recipe is given by its `id`. Fails
     * for one that is to run `unattended` and cannot: nobody should read and allow it first.
     */
    async 'recipes/scan'(params) {
      const record = z.object({
        recipe: z.unknown(),
        id: z.string().optional(),
        unattended: z.boolean().optional(),
      });
      const { recipe, id, unattended } = record.parse(params);
      if (unattended) unattendedValues(recipeRecord.parse(recipe));
      const folder = id === undefined ? undefined : dirname((await library.get(id)).path);
      const parts = await readSubRecipes(recipe, folder);
      return { has_security_warnings: needsWarning([recipe, parts]), sub_recipes: parts };
    },
    async 'recipes/parse'(params) {
      return { recipe: parseRecipe(z.object({ content: z.string() }).parse(params).content) };
    },
    async 'recipes/to-yaml'({ recipe }) {
      return { yaml: recipeToYaml(recipe) };
    },

    async 'recipes/list'() {
      const { recipes, faults } = await library.list();
      const names = commands.byRecipe();
      const crons = new Map(jobs.list().map(({ id, recipe, cron }) => [id, recipe ? '' : cron]));
      return {
        recipes: recipes.map(({ id, recipe, path, changedAt }) => ({
          id,
          recipe,
          file_path: path,
          last_modified: isoTime(changedAt),
          schedule_cron: crons.get(id) || null,
          slash_command: names.get(id) ?? null,
        })),
        warnings: faults,
      };
    },

    async 'recipes/save'(params) {
      const { recipe, id } = z
        .object({ recipe: z.unknown(), id: z.string().nullish() })
        .parse(params);
      const edited = id ? await library.get(id).catch(() => undefined) : undefined;
      const before = edited && (await readDigest(edited.path));
      const saved = await library.save(recipe, id ?? undefined);
      if (before && edited.path === saved.path) {
        jobs.followEdit(saved.path, before, (await readDigest(saved.path)) ?? before);
      }
      // A file that was deleted by hand leaves its schedule behind; a new one must not run by that.
      if (saved.id !== id) forget(saved.id);
      // The recipe's schedule does from now on what this account has written.
      else if (!jobs.find(saved.id)?.recipe) jobs.notePayer(saved.id, await readPayer(config));
      return { id: saved.id, file_name: basename(saved.path), file_path: saved.path };
    },

    async 'recipes/delete'(params) {
      const { id } = ofRecipe.parse(params);
      await library.delete(id);
      forget(id);
    },

    async 'recipes/schedule'(params) {
      const record = consentRecord.extend({ id: z.string(), cron_schedule: z.string().nullish() });
      const { id, cron_schedule: cron, ...consent } = record.parse(params);
      if (cron) unattendedValues((await library.get(id)).recipe);
      jobs.scheduleRecipe(id, cron || null, consent, await readPayer(config));
      scheduled();
    },

    async 'recipes/slash-command'(params) {
      const { id, slash_command: command } = ofRecipe
        .extend({ slash_command: z.string().nullish() })
        .parse(params);
      if (command) await library.get(id);
      commands.set(id, command ?? null);
    },
  };
}
