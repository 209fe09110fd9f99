import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { rm } from '../config/busyFiles.ts';
import { isMissing, lock, replaceFile } from '../config/changeFile.ts';
import { fileNameOf } from '../../shared/fileNames.ts';
import { messageOf } from '../contracts.ts';
import { type Recipe, recipeRecord } from './recipe.ts';
import { changeRecipe } from './recipeChanges.ts';
import { readDocument, recipeToYaml, textOfFile } from './recipeText.ts';

export interface SavedRecipe {
  id: string;
  recipe: Recipe;
  path: string;
  /** Milliseconds. */
  changedAt: number;
}

const ENDING = /\.ya?ml$/;

/** The recipes that the user keeps, one YAML file each, which may also be written by hand. */
export class RecipeLibrary {
  readonly #folder: string;
  /** Parsing takes far longer than a look at the file. */
  readonly #read = new Map<string, { stamp: string; recipe: Recipe | Error }>();

  constructor(root: string) {
    this.#folder = join(root, 'config', 'recipes');
  }

  async #files(): Promise<string[]> {
    const names = await readdir(this.#folder).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    return names.filter((name) => ENDING.test(name));
  }

  /** An id never forms a path: it only chooses among the files that are there. */
  async #pathOf(id: string): Promise<string | undefined> {
    const name = (await this.#files()).find((file) => idOf(file) === id);
    return name && join(this.#folder, name);
  }

  /** Fails for a file that is no recipe. */
  async #load(name: string): Promise<SavedRecipe> {
    const path = join(this.#folder, name);
    const { mtimeMs, size } = await stat(path);
    const stamp = `${mtimeMs} ${size}`;
    let known = this.#read.get(name);
    if (known?.stamp !== stamp) {
      known = { stamp, recipe: readSafely(name, await readFile(path)) };
      this.#read.set(name, known);
    }
    const { recipe } = known;
    if (recipe instanceof Error) throw recipe;
    return { id: idOf(name), recipe, path, changedAt: mtimeMs };
  }

  /** The latest first. A file that cannot be read hides no other; `faults` tells what is wrong. */
  async list(): Promise<{ recipes: SavedRecipe[]; faults: string[] }> {
    const loaded = await Promise.allSettled((await this.#files()).map((name) => this.#load(name)));
    const recipes = loaded.flatMap((entry) => (entry.status === 'fulfilled' ? [entry.value] : []));
    return {
      recipes: recipes.toSorted((a, b) => b.changedAt - a.changedAt),
      faults: loaded.flatMap((entry) =>
        entry.status === 'rejected' ? [messageOf(entry.reason)] : [],
      ),
    };
  }

  async get(id: string): Promise<SavedRecipe> {
    const path = await this.#pathOf(id);
    if (!path) throw new Error('这个工作流已不存在。');
    return this.#load(basename(path));
  }

  /**
   * A recipe that was deleted while somebody edited it is stored as a new one. A new one that is there
   * already stays the only one: the answer to its first save may have been lost.
   */
  async save(recipe: unknown, id?: string): Promise<{ id: string; path: string }> {
    const record = recipeRecord.parse(recipe);
    return this.#alone(async () => {
      const text = recipeToYaml(record);
      if (id === undefined) {
        const { recipes } = await this.list();
        const same = recipes.find((saved) => recipeToYaml(saved.recipe) === text);
        if (same) return { id: same.id, path: same.path };
      }
      const known = id === undefined ? undefined : await this.#pathOf(id);
      const path = known ?? (await this.#freePath(record.title));
      await replaceFile(path, 0o600, known ? await changed(known, record) : text);
      return { id: idOf(basename(path)), path };
    });
  }

  async #freePath(title: string): Promise<string> {
    const taken = new Set((await this.#files()).map((name) => idOf(name).toLowerCase()));
    const name = fileNameOf(title, 'recipe');
    let free = name;
    for (let count = 2; taken.has(free); count++) free = `${name}-${count}`;
    return join(this.#folder, `${free}.yaml`);
  }

  async delete(id: string): Promise<void> {
    const path = await this.#pathOf(id);
    if (path) await rm(path, { force: true });
  }

  async #alone<T>(work: () => Promise<T>): Promise<T> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const unlock = await lock(`${this.#folder}.lock`);
    try {
      return await work();
    } finally {
      unlock();
    }
  }
}

/** The name without its ending; one with the rarer ending keeps it, so that two never share an id. */
function idOf(fileName: string): string {
  return fileName.replace(/\.yaml$/, '');
}

function readSafely(name: string, bytes: Buffer): Recipe | Error {
  try {
    return readDocument(textOfFile(bytes)).recipe;
  } catch (error) {
    return new Error(`${name}：${messageOf(error)}`, { cause: error });
  }
}

async function changed(path: string, record: Recipe): Promise<string> {
  const { document, recipe } = readDocument(textOfFile(await readFile(path)));
  changeRecipe(document, recipe, record);
  return document.toString({ lineWidth: 0 });
}
