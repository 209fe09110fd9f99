import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import '../../tests/window.ts';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { stripEmptyExtensions } from '../../renderer/agent/recipes/recipe.ts';
import { recipe as recipeRecord } from '../../renderer/agent/records/recipes.ts';
import {
  buildRecipeFromForm,
  recipeToFormValues,
} from '../../renderer/workflows/form/recipeForm.ts';
import { decodeText, encodeText } from '../extensions/developer/textEncoding.ts';
import { readSubRecipes } from './prepareRecipe.ts';
import { RecipeLibrary } from './recipeLibrary.ts';
import { parseRecipe, recipeToYaml } from './recipeText.ts';

const root = mkdtempSync(join(tmpdir(), 'recipes-'));
const folder = join(root, 'config', 'recipes');
afterAll(() => rmSync(root, { recursive: true }));
beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
});
const write = (name: string, text: string | Buffer) => writeFileSync(join(folder, name), text);
const read = (name: string) => readFileSync(join(folder, name), 'utf8');
const library = new RecipeLibrary(root);

const recipe = { title: '周报：第 1 周', description: 'd', instructions: 'Look\nat {{ shop }}' };

test('recipes get files with the words of their titles, and come back as they were', async () => {
  const first = await library.save(recipe);
  expect(await library.save(recipe)).toEqual(first);
  const second = await library.save({ ...recipe, description: 'e' });
  const odd = await library.save({ ...recipe, title: '../con' });
  expect([first.id, second.id, odd.id]).toEqual(['周报-第-1-周', '周报-第-1-周-2', 'recipe']);
  expect((await library.get(first.id)).recipe).toEqual(recipe);
  await library.delete('../recipes/周报-第-1-周');
  await library.delete(second.id);
  expect((await library.list()).recipes.map(({ id }) => id).toSorted()).toEqual([odd.id, first.id]);
});

/** The editor of the windows hands a recipe back like this. */
function edit(stored: unknown, changes: object): unknown {
  const shown = recipeRecord.parse(JSON.parse(JSON.stringify(stored)));
  const built = buildRecipeFromForm({ ...recipeToFormValues(shown), ...changes }, shown);
  return JSON.parse(JSON.stringify(stripEmptyExtensions(built)));
}

test('a new title changes nothing else in the file', async () => {
  const text = `# Written by hand
title: Old
description: d # short
prompt: Do it
author:
  contact: ann
  team: blue
extensions: []
settings:
  temperature: 0.5
  seed: 7
parameters:
  - key: shop
    input_type: string
    requirement: optional
    description: Which
    default: 5
    hint: a number
sub_recipes:
  - name: part
    path: ./part.yaml
retry:
  max_retries: 2
colour: red
`;
  write('old.yaml', text);
  const { recipe: stored } = await library.get('old');
  await library.save(edit(stored, { title: 'New' }), 'old');
  expect(read('old.yaml')).toBe(text.replace('Old', 'New'));

  await library.save(edit(stored, { prompt: '', instructions: 'Now' }), 'old');
  const { recipe: changed } = await library.get('old');
  expect(changed).toMatchObject({ instructions: 'Now', colour: 'red' });
  expect(changed).not.toHaveProperty('prompt');
});

test('a broken file hides no other, and is not written over', async () => {
  write('good.yml', 'title: Good\ndescription: d\nprompt: p\n');
  write('broken.yaml', 'title: Broken\ndescription: [\n');
  write('notes.txt', 'title: x');
  const { recipes, faults } = await library.list();
  expect(recipes.map(({ id }) => id)).toEqual(['good.yml']);
  expect(faults).toEqual([expect.stringContaining('broken.yaml：第 3 行有误')]);
  await expect(library.save(recipe, 'broken')).rejects.toThrow('第 3 行有误');
});

test('a file that another editor has saved in its own encoding is read and written whole', async () => {
  const text = 'title: 周报\ndescription: d # 每周一\nprompt: 写周报\n';
  const gbk = encodeText(text, decodeText(Buffer.from('d6dc', 'hex'))!.encoding)!;
  write('weekly.yaml', gbk);
  const { recipe: stored } = await library.get('weekly');
  expect(stored).toEqual({ title: '周报', description: 'd', prompt: '写周报' });
  const sub_recipes = [{ name: 'part', path: 'weekly.yaml' }];
  const [part] = await readSubRecipes({ ...recipe, sub_recipes }, folder);
  expect(part).toMatchObject({ recipe: stored });
  await library.save(edit(stored, { title: '周报 📈' }), 'weekly');
  expect(read('weekly.yaml')).toBe(text.replace('周报', '周报 📈'));

  const unknown = Buffer.from('title: caf\xe9 \x81\ndescription: d\nprompt: p\n', 'latin1');
  write('menu.yaml', unknown);
  expect((await library.list()).faults).toEqual([
    'menu.yaml：第 1 行有误：文件的编码不是 UTF-8，请另存为 UTF-8。',
  ]);
  await expect(library.save(recipe, 'menu')).rejects.toThrow('第 1 行有误');
  expect(readFileSync(join(folder, 'menu.yaml'))).toEqual(unknown);
});

test.each([
  ['title: a\ndescription: b: c\n', '第 2 行'],
  ['title: a\ndescription: d\ntitle: b\n', '第 3 行有误：这个字段已经写过一次。'],
  ['title: a\ndescription: d\nprompt: {{ x }}\n', '第 3 行有误：prompt'],
  [
    '{\n"title": "a",\n"description": "d",\n"activities": [\n"b",\n7]}',
    '第 6 行有误：activities.1',
  ],
  ['title: a\nprompt: p\nsub_recipes:\n  - name: x\n', '第 1 行有误：description'],
  ['title: a\ndescription: d\nretry:\n  max_retries: 1\n  checks:\n    - type: web\n', '第 6 行'],
  ['title: a\ndescription: d\n', 'instructions'],
  ['nothing', '第 1 行'],
  ['title: a\ndescription: \ufffd\ufffd\nprompt: p\n', '第 2 行有误：文件的编码'],
])('%j is refused with its line', (text, reason) => {
  expect(() => parseRecipe(text)).toThrow(reason);
});

test("a stranger's file with a great many fields holds nobody up", { timeout: 30_000 }, () => {
  const fields = Array.from({ length: 120_000 }, (_, count) => `k${count}: 1\n`).join('');
  expect(parseRecipe(`${recipeToYaml(recipe)}${fields}`)).toMatchObject(recipe);
});

test('a recipe is read back from its YAML and from JSON', () => {
  expect(parseRecipe(recipeToYaml(recipe))).toEqual(recipe);
  expect(parseRecipe(JSON.stringify(recipe, undefined, '\t'))).toEqual(recipe);
});
