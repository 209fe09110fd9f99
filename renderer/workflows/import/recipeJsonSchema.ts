import { dequal } from 'dequal/lite';
import { extensionConfig } from '../../agent/records/extensions.ts';
import { recipe, recipeExtension } from '../../agent/records/recipes.ts';
import { z } from '../../agent/records/zod.ts';

const options = { target: 'draft-7', reused: 'inline', io: 'input' } as const;

let schema: object | undefined;

/** What a recipe file may hold, as a JSON Schema (draft 7). */
export function recipeJsonSchema(): object {
  schema ??= {
    ...z.toJSONSchema(recipe, {
      ...options,
      override: ({ zodSchema, jsonSchema }) => {
        // Other fields are kept, but nobody needs to be told so at each record.
        if (dequal(jsonSchema.additionalProperties, {})) delete jsonSchema.additionalProperties;
        if (zodSchema !== recipeExtension) return;
        delete jsonSchema.properties;
        delete jsonSchema.required;
        const { $schema: _draft, ...known } = z.toJSONSchema(extensionConfig, options);
        Object.assign(jsonSchema, known);
      },
    }),
    title: 'Recipe',
    description:
      'A Recipe represents a reusable agent configuration with instructions, optional prompt, parameters, supported extensions, settings, and subrecipes.',
  };
  return schema;
}
