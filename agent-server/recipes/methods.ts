import { z } from 'zod';
import type { MethodTable } from '../contracts.ts';
import { decodeRecipe, encodeRecipe, hasHiddenCharacters } from './recipe.ts';

/** Recipes as links carry them. */
export const recipeMethods: MethodTable = {
  async 'recipes/encode'({ recipe }) {
    return { deeplink: encodeRecipe(recipe) };
  },
  async 'recipes/decode'(params) {
    return { recipe: decodeRecipe(z.object({ deeplink: z.string() }).parse(params).deeplink) };
  },
  async 'recipes/scan'({ recipe }) {
    return { has_security_warnings: hasHiddenCharacters(recipe) };
  },
};
