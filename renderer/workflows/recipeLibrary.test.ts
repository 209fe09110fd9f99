/*
 * Runs the recipe library against a scripted agent that keeps its recipes in memory, and checks
 * the pure helpers beside it. The tests of the list share stored and pause, so what one test
 * deletes stays deleted for those after it.
 */
import { bridge } from '../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ScriptedAgent, startScriptedAgent } from '../../tests/scriptedAgent.ts';
import { deleteSavedRecipe } from '../agent/recipes/savedRecipes.ts';
import type { Recipe } from '../agent/records/recipes.ts';
import {
  describeRecipeSchedule,
  findRecipes,
  recipeFileName,
  RecipeLibrary,
} from './recipeLibrary.ts';

const save = (id: string, recipe: Partial<Recipe> = {}, slash_command?: string) => ({
  id,
  recipe: { version: '1.0.0', title: id, description: 'x', prompt: 'x', ...recipe },
  file_path: `/${id}.yaml`,
  last_modified: '2026-01-01',
  slash_command,
});

let agent: ScriptedAgent;
let stored = [save('a'), save('b')];
/** The next list is answered when it is fulfilled, with what was stored when it was asked for. */
let pause: Promise<unknown> | undefined;

beforeAll(async () => {
  agent = await startScriptedAgent({
    'recipes/list': async () => {
      // The answer is taken before the wait, so a held list still names a recipe that is deleted
      // meanwhile.
      const answer = { recipes: stored, warnings: ['c.yaml: line 3'] };
      const waited = pause;
      // Only one list is held. Otherwise the list that change reads after the delete would wait
      // too, and the test would never reach the line that releases the first.
      pause = undefined;
      await waited;
      return answer;
    },
    'recipes/delete': ({ id }: { id: string }) => {
      if (id === 'locked') throw new Error('locked');
      stored = stored.filter((entry) => entry.id !== id);
    },
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
});
afterAll(() => agent.stop());

test('a list that was asked for before a change does not bring the deleted recipe back', async () => {
  const library = new RecipeLibrary();
  const ids = () => library.state.get().recipes?.map(({ id }) => id);
  const late = Promise.withResolvers<undefined>();
  pause = late.promise;
  const first = library.load();
  expect(await library.change(() => deleteSavedRecipe('a'), 'failed')).toBeUndefined();
  expect(ids()).toEqual(['b']);
  late.resolve(undefined);
  await first;
  expect(ids()).toEqual(['b']);
  expect(library.state.get().warnings).toEqual(['c.yaml: line 3']);

  // The agent refuses this id, so change answers the reason and also leaves it in the state until
  // the next load clears it.
  expect(await library.change(() => deleteSavedRecipe('locked'), 'failed')).toBeTruthy();
  expect(library.state.get().error).toBeTruthy();
  await library.load();
  expect([library.state.get().error, ids()]).toEqual([undefined, ['b']]);
});

test('a search looks into title, description and command', () => {
  const recipes = [
    save('1', { title: 'Weekly Report' }),
    save('2', { description: 'a report' }),
    save('3', {}, 'REPORT'),
    save('4'),
  ];
  // Both sides are lowercased, so rePort finds Report, report and REPORT, each in a different
  // field.
  expect(findRecipes(recipes, 'rePort').map(({ id }) => id)).toEqual(['1', '2', '3']);
});

test.each([
  ['Weekly Report: Q3!', 'weekly-report-q3.yaml'],
  ['', 'recipe.yaml'],
  ['周报与下周计划', '周报与下周计划.yaml'],
])('the file of %j', (title, name) => {
  expect(recipeFileName(title)).toBe(name);
});

test('a schedule is told in English words, or as it is written', () => {
  // The leading seconds field is dropped before the wording: 0 0 14 * * * becomes 0 14 * * *. Text
  // that is no cron comes back unchanged.
  expect(describeRecipeSchedule('0 0 14 * * *')).toBe('at 02:00 pm');
  expect(describeRecipeSchedule('0 sometimes')).toBe('0 sometimes');
});
