/*
 * Checks the import rules from outside: which field findSourceFaults blames for a given link and
 * file, and what shape recipeJsonSchema gives to callers.
 */
import { expect, test } from 'vitest';
import { findSourceFaults, maxRecipeImportBytes } from './recipeImport.ts';
import { recipeJsonSchema } from './recipeJsonSchema.ts';

test('an import needs one source of the right kind and size', () => {
  // Size is what counts here, so the file is filled with zero bytes and never parsed.
  const file = (size: number) => new File([new Uint8Array(size)], 'a.yaml');
  const fieldsOf = (deeplink: string, chosen?: File) =>
    Object.keys(findSourceFaults({ deeplink, file: chosen }) ?? {});
  // The limit itself still passes and one byte more blames the file. A blank link without a file
  // blames the link field.
  expect([
    fieldsOf(' nimbrel://recipe?config=x '),
    fieldsOf('', file(maxRecipeImportBytes)),
    fieldsOf('', file(maxRecipeImportBytes + 1)),
    fieldsOf(' '),
    fieldsOf('https://recipe?config=x'),
  ]).toEqual([[], [], ['file'], ['deeplink'], ['deeplink']]);
});

test('the schema tells what a recipe file may hold', () => {
  expect(recipeJsonSchema()).toMatchObject({
    title: 'Recipe',
    required: ['title', 'description'],
    properties: {
      sub_recipes: {
        anyOf: [
          { items: { properties: { values: { anyOf: [{ additionalProperties: {} }, {}] } } } },
          {},
        ],
      },
    },
  });
  expect(JSON.stringify(recipeJsonSchema())).toContain('"const":"streamable_http"');
});
