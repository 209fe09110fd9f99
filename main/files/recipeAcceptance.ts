import { createHash } from 'node:crypto';
import { access, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { isMissing } from '../lib/checks.ts';

/** The mark of a recipe, as it was sent: the same recipe in another order is another one. */
async function markPath(recipe: object): Promise<string> {
  const folder = join(app.getPath('userData'), 'recipe_hashes');
  await mkdir(folder, { recursive: true });
  const hash = createHash('sha256').update(JSON.stringify(recipe)).digest('hex');
  return join(folder, `${hash}.hash`);
}

export async function hasAcceptedRecipeBefore(recipe: object): Promise<boolean> {
  try {
    await access(await markPath(recipe));
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

export async function recordRecipeHash(recipe: object): Promise<boolean> {
  await writeFile(await markPath(recipe), new Date().toISOString());
  return true;
}
