import { config } from '../../../tests/window.ts';
import { expect, test } from 'vitest';
import {
  cancelRecipeParams,
  createConfiguredRecipeParamScope,
  getRecipeParamRequests,
  handleRecipeParamsRequest,
  submitRecipeParams,
} from './recipeParams.ts';
import type { RecipeParameter } from '../records/recipes.ts';

const parameter = (key: string, input_type: RecipeParameter['input_type']): RecipeParameter => ({
  key,
  input_type,
  requirement: 'required',
  description: '',
});
const parameters = [parameter('city', 'string'), parameter('report', 'file')];

/** The newest open question and its answer. */
function ask(sessionId: string, parameterScopeId?: string) {
  const answer = handleRecipeParamsRequest({ sessionId, parameters, parameterScopeId });
  const id = getRecipeParamRequests().at(-1)?.id ?? '';
  const initialValues = () =>
    getRecipeParamRequests().find((request) => request.id === id)?.initialValues;
  return { answer, id, initialValues };
}

test("a link's values fill the form of its session once, and never choose a file", async () => {
  const scope = createConfiguredRecipeParamScope({ city: 'Wuhan', report: '/etc/passwd' });
  const first = ask('s1', scope?.id);
  const stranger = ask('s2', scope?.id);
  const second = ask('s1', scope?.id);
  expect([first, stranger, second].map(({ initialValues }) => initialValues())).toEqual([
    { city: 'Wuhan' },
    {},
    { city: 'Wuhan' },
  ]);

  expect(submitRecipeParams(first.id, { city: 'Xi’an' })).toBe(true);
  expect(submitRecipeParams(first.id, { city: 'Xi’an' })).toBe(false);
  expect(await first.answer).toEqual({ action: 'submit', values: { city: 'Xi’an' } });
  expect(second.initialValues()).toEqual({});

  cancelRecipeParams(second.id);
  cancelRecipeParams(stranger.id);
  expect(await second.answer).toEqual({ action: 'cancel' });
  expect(getRecipeParamRequests()).toEqual([]);
});

test("the window's own values are taken once and end with the creation of the session", () => {
  config.recipeParameters = { city: 'Wuhan' };
  const scope = createConfiguredRecipeParamScope();
  const { id, initialValues } = ask('s3', scope?.id);
  expect(initialValues()).toEqual({ city: 'Wuhan' });
  scope?.finish();
  expect(initialValues()).toEqual({});
  expect(createConfiguredRecipeParamScope()).toBeUndefined();
  cancelRecipeParams(id);
});
