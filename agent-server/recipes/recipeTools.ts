/*
 * Turns a recipe's extension record into the tools of a session: a starter for each sub-recipe
 * and, if the record carries a JSON schema, a tool for handing in the result. Parameters without a
 * fixed value become the starter's input fields; a call maps these back to the recipe's own keys,
 * fills the sub-recipe and delegates it to a sub-agent. Both kinds of tool stand behind one source
 * that routes by name.
 */
import { z } from 'zod';
import type { ExtensionRecord, ToolSource } from '../contracts.ts';
import { type OwnTool, ownTool, ownToolSource } from '../extensions/ownTools.ts';
import { delegate } from '../subagents/delegate.ts';
import type { ModelCallContext } from '../turn/toolCalls.ts';
import { fillSubRecipe, type LoadedSubRecipe } from './prepareRecipe.ts';
import { parameterValues, promptOf, type RecipeParameter } from './recipe.ts';
import { SUB_RECIPES } from './recipeExtension.ts';
import { openResultTool } from './resultTool.ts';

function inputOf({ input_type: type, options, description, requirement }: RecipeParameter) {
  const kinds = { number: z.number(), boolean: z.boolean() };
  // A select without options falls back to free text, since an enum needs choices.
  const text = type === 'select' && options?.length ? z.enum(options) : z.string();
  const value = (type === 'number' || type === 'boolean' ? kinds[type] : text).describe(
    description,
  );
  return requirement === 'optional' ? value.optional() : value;
}

/** Some providers refuse a tool whose fields have other names. */
const FIELD_NAME = /^[\w.-]{1,64}$/;

/**
 * Maps each field name to its parameter. With the keys "city" and "出发地", the fields are "city" and
 * "parameter_2"; the second keeps its real key in front of the description, so the model still
 * sees it.
 */
function fieldsOf(parameters: readonly RecipeParameter[]): Map<string, RecipeParameter> {
  const fields = parameters.map((parameter, index) => {
    const { key, description } = parameter;
    if (FIELD_NAME.test(key)) return [key, parameter] as const;
    return [
      `parameter_${index + 1}`,
      { ...parameter, description: `${key}: ${description}` },
    ] as const;
  });
  return new Map(fields);
}

/** A call starts a sub-agent with the recipe's instructions, model and choice of extensions. */
function subRecipeTool(part: LoadedSubRecipe): OwnTool {
  const { name, recipe, values: fixed, sequential_when_repeated: isSequential } = part;
  const parameters = recipe.parameters ?? [];
  // Fixed parameters are left out, so the model is neither asked for them nor told of them.
  const open = fieldsOf(parameters.filter(({ key }) => !Object.hasOwn(fixed ?? {}, key)));
  let earlier: Promise<unknown> = Promise.resolve();
  return ownTool({
    name,
    description: part.description || recipe.description || recipe.title,
    input: z.object(
      Object.fromEntries([...open].map(([field, parameter]) => [field, inputOf(parameter)])),
    ),
    readOnly: false,
    async run(input, { turn }: ModelCallContext) {
      if (!turn) throw new Error('只有智能体可以运行子工作流。');
      const given = Object.entries(input).filter(([, value]) => value !== undefined);
      // Brings field names back to keys and values to text: parameter_2 = 5 becomes { "出发地": "5"
      // }.
      const texts = Object.fromEntries(
        given.map(([field, value]) => [open.get(field)?.key ?? field, String(value)]),
      );
      // A fixed value may also stand for a placeholder that the sub-recipe lists as no parameter.
      const values = { ...fixed, ...parameterValues(parameters, { ...texts, ...fixed }) };
      // Filling comes before the call joins the queue, so an error here holds up no later call.
      const filled = fillSubRecipe(part, values);
      const before = earlier;
      const { promise, resolve } = Promise.withResolvers<void>();
      // Reading and replacing `earlier` with no await in between chains simultaneous calls: the
      // third waits for the second, not for the first.
      earlier = promise;
      if (isSequential) await before;
      try {
        const task = { name: filled.title, instructions: promptOf(filled), recipe: filled };
        const outcome = await delegate(turn, task);
        // The next call may go on once the report settles, whether well or badly, not as soon as
        // delegate returns.
        void outcome.subagent?.report.finally(resolve);
        return outcome;
      } catch (error) {
        // Without this, a failed start would leave the next sequential call waiting forever.
        resolve();
        throw error;
      }
    },
  });
}

/**
 * z.custom without a check passes any item, so the shape rests on whoever makes the record.
 */
const subRecipes = z.array(z.custom<LoadedSubRecipe>()).nullish();
const response = z.looseObject({ json_schema: z.unknown() }).nullish();

/** The tools that a session's recipe brings; `record` is made by `recipeExtensions`. */
export function openRecipeTools(record: ExtensionRecord): ToolSource {
  const parts = subRecipes.parse(record['sub_recipes']) ?? [];
  const schema = response.parse(record['response'])?.json_schema;
  const starters = ownToolSource(SUB_RECIPES, parts.map(subRecipeTool));
  if (!schema) return starters;
  const result = openResultTool(schema);
  const isStarter = (name: string) => starters.tools().some((tool) => tool.name === name);
  // A name that no starter has goes to the result tool.
  const sourceOf = (name: string) => (isStarter(name) ? starters : result);
  return {
    ...starters,
    tools: () => [...starters.tools(), ...result.tools()],
    instructions: async (workingDir) => (await result.instructions?.(workingDir)) ?? '',
    accepts: (name, input) => sourceOf(name).accepts?.(name, input) ?? true,
    call: (name, input, context) => sourceOf(name).call(name, input, context),
  };
}
