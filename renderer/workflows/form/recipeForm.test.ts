/*
 * Checks the way from a recipe to form values and back, the rules for a valid form, the search for
 * placeholders, and the form object that ties them together. The foreign recipe is there to show
 * that an edit leaves alone what the form does not show.
 */
import { expect, test } from 'vitest';
import { recipe as recipeRecord } from '../../agent/records/recipes.ts';
import { introductionOf, withIntroduction } from './activities.ts';
import {
  buildRecipeFromForm,
  hasAdvancedRecipeOptions,
  isRecipeFormValid,
  RecipeForm,
  type RecipeFormValues,
  recipeToFormValues,
} from './recipeForm.ts';
import { extractTemplateParameters, isParameterUsed } from './templateParameters.ts';

const parameter = (key: string) => ({
  key,
  description: `Enter ${key}`,
  input_type: 'string' as const,
  requirement: 'required' as const,
});

/** Another program may have written it: it is odd, and has fields that no form shows. */
const foreign = recipeRecord.parse({
  version: '2.1.0',
  title: 'Report',
  description: 'Writes it',
  prompt: '',
  instructions: 'Write about {{ topic }}',
  author: { contact: 'ann' },
  retry: { max_retries: 2, checks: [{ type: 'shell', command: 'true' }] },
  settings: { temperature: 0.5, max_turns: 7, nimbrel_provider: 'local', nimbrel_model: null },
  parameters: [
    { ...parameter('topic'), default: 'dogs', hidden: true },
    { ...parameter('day'), input_type: 'date', requirement: 'user_prompt' },
  ],
  extensions: [
    { type: 'builtin', name: 'memory', enabled: true, available_tools: [] },
    { type: 'inline', name: 'notes', code: 'x' },
  ],
  response: { json_schema: { type: 'object' }, strict: true },
  sub_recipes: [{ name: 'a', path: './a.yaml', description: '', values: {}, cost: 1 }],
  theme: 'dark',
});

const edited = (changes: Partial<RecipeFormValues>) =>
  buildRecipeFromForm({ ...recipeToFormValues(foreign), ...changes }, foreign);

// The empty prompt stays '' too, although a prompt that the user empties is written as undefined.
test('another title changes nothing else', () => {
  expect(edited({ title: 'News' })).toEqual({ ...foreign, title: 'News' });
});

test('a changed field leaves the entries beside it alone', () => {
  const { parameters, extensions, ...rest } = foreign;
  // An empty default is not written, so 'dogs' is gone from the result, while hidden, which no
  // form shows, survives.
  const optional = { ...parameters![0]!, requirement: 'optional' as const, default: '' };
  const changed = edited({
    parameters: [optional, parameters![1]!],
    extensions: [extensions![1]!, { type: 'builtin', name: 'todo', enabled: true }],
    provider: undefined,
    jsonSchema: ' ',
    subRecipes: [],
  });
  // With the provider cleared, both nimbrel_ settings go, the null one too, and the others stay. A
  // blank schema clears response as a whole, strict included.
  expect(changed).toEqual({
    ...rest,
    parameters: [{ ...parameter('topic'), requirement: 'optional', hidden: true }, parameters![1]],
    extensions: [extensions![1], { type: 'builtin', name: 'todo' }],
    settings: { temperature: 0.5, max_turns: 7 },
    response: undefined,
    sub_recipes: undefined,
  });
});

test('a new recipe holds what was written and no empty fields', () => {
  const values: RecipeFormValues = {
    ...recipeToFormValues(),
    title: ' Tidy ',
    description: 'Sorts',
    prompt: 'Sort',
    model: 'm',
    parameters: [
      { ...parameter('how'), input_type: 'select', options: ['a', '', '  ', ' b'], default: 'a' },
    ],
  };
  // JSON leaves out what is undefined, such as response and extensions here. The default 'a' is
  // dropped because the parameter is required, and ' b' keeps its space because only blank options
  // are removed.
  expect(JSON.parse(JSON.stringify(buildRecipeFromForm(values)))).toEqual({
    title: ' Tidy ',
    description: 'Sorts',
    instructions: '',
    prompt: 'Sort',
    activities: [],
    parameters: [{ ...parameter('how'), input_type: 'select', options: ['a', ' b'] }],
    settings: { nimbrel_model: 'm' },
  });
  expect(isRecipeFormValid(values)).toBe(true);
  expect(isRecipeFormValid({ ...values, jsonSchema: '{' })).toBe(false);
  // The instructions are empty as well, and one of the two must have text.
  expect(isRecipeFormValid({ ...values, prompt: ' ' })).toBe(false);
});

test('only what would be hidden opens the advanced part', () => {
  const subRecipes = foreign.sub_recipes!;
  expect(hasAdvancedRecipeOptions({ ...recipeToFormValues(), subRecipes })).toBe(false);
  expect(hasAdvancedRecipeOptions({ ...recipeToFormValues(), provider: 'local' })).toBe(true);
});

test.each([
  ['{{ name }} {{name}} {{ other_1 }}', ['name', 'other_1']],
  ['{{ recipe_dir }} {{ a.b }} {{ 2x }} {{ }} {{ a\nb }}', []],
  ['{{{{ a }}', []],
  ['{{区域}} {{ 2月目标 }} {{ cafe\u0301 }}', ['区域', '2月目标', 'café']],
])('the parameters of %j', (text, names) => {
  expect(extractTemplateParameters(text)).toEqual(names);
});

test('a key is looked for letter by letter', () => {
  // The dot and the open bracket have a meaning in regular expressions, but the key must match as
  // plain text.
  expect(isParameterUsed('a.b (c', ['x', '{{\ta.b (c }}'])).toBe(true);
  expect(isParameterUsed('a.b', ['{{ axb }}'])).toBe(false);
});

test('placeholders become parameters and known ones keep what is said of them', () => {
  const form = new RecipeForm(undefined, (key) => `Enter ${key}`);
  const keys = () => form.values.get().parameters.map(({ key }) => key);
  form.addParameter('my key');
  form.addParameter('city');
  form.addParameter('city');
  form.changeParameter('city', { description: 'Where?' });
  form.change({ prompt: 'Weather in {{city}} {{day}}', activities: ['message:Hi {{who}}'] });
  form.detectParameters();
  // Keys found in the texts come first, in the order of the texts; 'my key', which none of them
  // uses, goes to the end. The doubled city has become one.
  expect(keys()).toEqual(['city', 'day', 'who', 'my key']);
  expect(form.values.get().parameters[0]?.description).toBe('Where?');

  form.change({ prompt: '{{day}} {{city}}' });
  const before = form.values.get().parameters;
  form.detectParameters();
  // It must be the same array, not just an equal one: another order of the placeholders alone is
  // no change.
  expect(form.values.get().parameters).toBe(before);
  form.removeParameter('my key');
  expect(keys()).toEqual(['city', 'day', 'who']);
});

test('a recipe has one introduction, in front', () => {
  const activities = ['a', 'Message:old', 'b', 'message:older'];
  // The first introduction wins, whatever the case of its prefix: 'Message:old' without its first
  // 8 characters is 'old'.
  expect(introductionOf(activities)).toBe('old');
  expect(withIntroduction(activities, 'Welcome')).toEqual(['message:Welcome', 'a', 'b']);
  expect(withIntroduction(activities, '')).toEqual(['a', 'b']);
});
