/*
 * Matches a message against the built-in slash commands and lists what a window may offer after a
 * slash, the built-in ones first and then those of the recipes. One setting governs both: while it
 * is off, `findCommand` finds nothing and the list is empty.
 */
import type { ConfigStore, JsonObject, MethodTable } from '../contracts.ts';
import type { RecipeCommands } from '../recipes/recipeCommands.ts';

/** What the windows themselves ask for in the words of a message. More words are a request. */
const commands = [
  { name: 'clear', words: /^\s*\/clear\s*$/, description: 'Delete the conversation of this chat' },
  {
    name: 'compact',
    words: /^\s*\/(?:compact|summarize)(?!\S)/,
    description: 'Summarise the older part of the conversation',
  },
] as const;

/**
 * Only a stored `false` turns the commands off; a missing setting or another value leaves them on.
 */
export async function hasCommands(config: ConfigStore): Promise<boolean> {
  return (await config.read('NIMBREL_SLASH_COMMANDS_ENABLED')) !== false;
}

export async function findCommand(config: ConfigStore, text: string) {
  // The words are tested first, so an ordinary message costs no read of the setting. "/compact
  // Keep the names" gives `compact`, while "/compacted" and "/clear the table" give nothing.
  const name = commands.find(({ words }) => words.test(text))?.name;
  return name && (await hasCommands(config)) ? name : undefined;
}

/** What "/" offers in a window. Whatever stands here works as a message. */
export function commandMethods(config: ConfigStore, recipes: RecipeCommands): MethodTable {
  async function listCommands(): Promise<JsonObject[]> {
    if (!(await hasCommands(config))) return [];
    const own = commands.map(({ name, description }) => ({
      name,
      description,
      _meta: { commandType: 'Builtin' },
    }));
    const ofRecipes = (await recipes.listRecipeCommands()).map(({ name, description, path }) => ({
      name,
      description,
      _meta: { commandType: 'Recipe', sourcePath: path },
    }));
    return [...own, ...ofRecipes];
  }
  return { 'slash-commands/list': async () => ({ availableCommands: await listCommands() }) };
}
