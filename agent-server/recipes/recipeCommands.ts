import { splitCommand } from '../../shared/slashCommand.ts';
import { reservedCommands } from '../commands/commands.ts';
import { type Database, textIn } from '../sessions/database.ts';
import type { RecipeLibrary, SavedRecipe } from './recipeLibrary.ts';

/** A recipe that a prompt of `/name` starts. */
interface RecipeCommand {
  name: string;
  description: string;
  path: string;
}

export class RecipeCommands {
  readonly #database: Database;
  readonly #library: RecipeLibrary;

  constructor(database: Database, library: RecipeLibrary) {
    this.#database = database;
    this.#library = library;
  }

  byRecipe(): Map<string, string> {
    const rows = this.#database.all('SELECT recipe_id, command FROM recipe_commands');
    return new Map(rows.map((row) => [textIn(row, 'recipe_id'), textIn(row, 'command')]));
  }

  async listRecipeCommands(): Promise<RecipeCommand[]> {
    const commands = this.byRecipe();
    if (commands.size === 0) return [];
    const { recipes } = await this.#library.list();
    return recipes.flatMap(({ id, recipe, path }) => {
      const name = commands.get(id);
      return name ? [{ name, description: recipe.description || recipe.title, path }] : [];
    });
  }

  /** The recipe whose command begins `text`, with what follows the command. */
  async find(text: string): Promise<{ recipe: SavedRecipe; more: string } | undefined> {
    const given = splitCommand(text);
    if (!given) return undefined;
    const command = given.word.toLowerCase();
    const id = [...this.byRecipe()].find(([, taken]) => taken === command)?.[0];
    if (id === undefined) return undefined;
    return { recipe: await this.#library.get(id), more: given.more };
  }

  /** Null takes the command away. */
  set(recipeId: string, text: string | null): void {
    const command = text?.trim().replace(/^\//, '').toLowerCase();
    if (!command) {
      this.#database.run('DELETE FROM recipe_commands WHERE recipe_id = ?', recipeId);
      return;
    }
    if (!/^[\p{L}\p{N}_-]+$/u.test(command)) {
      throw new Error('命令只能包含文字、数字、连字符和下划线。');
    }
    if (reservedCommands.has(command)) throw new Error(`/${command} 是内置命令，请换一个名称。`);
    const owner = [...this.byRecipe()].find(([, taken]) => taken === command)?.[0];
    if (owner !== undefined && owner !== recipeId) {
      throw new Error(`/${command} 已用于另一个工作流，请换一个名称。`);
    }
    this.#database.run(
      `INSERT INTO recipe_commands (recipe_id, command) VALUES (?, ?)
      ON CONFLICT (recipe_id) DO UPDATE SET command = excluded.command`,
      recipeId,
      command,
    );
  }
}
