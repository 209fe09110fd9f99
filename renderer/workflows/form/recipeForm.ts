/*
 * Turns a recipe into flat form values, holds them while they are edited, and builds a recipe from
 * them again. RecipeForm keeps the opened recipe beside the store; build compares the current
 * values with that recipe's and writes only the fields that differ over it, besides title and
 * description. So a recipe written elsewhere keeps fields that the form does not know. Validity is
 * judged by separate functions, which build does not call to refuse anything.
 */
import { dequal } from 'dequal/lite';
import type {
  Recipe,
  RecipeDraft,
  RecipeExtension,
  RecipeParameter,
  SubRecipe,
} from '../../agent/records/recipes.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { syncTemplateParameters } from './templateParameters.ts';

export interface RecipeFormValues {
  readonly title: string;
  readonly description: string;
  readonly instructions: string;
  readonly prompt: string;
  /** The labels of buttons, and the introduction above them. */
  readonly activities: readonly string[];
  readonly parameters: readonly RecipeParameter[];
  /** What the answer must look like, as JSON text. */
  readonly jsonSchema: string;
  readonly model: string | undefined;
  readonly provider: string | undefined;
  /** None means those that every new chat gets. */
  readonly extensions: readonly RecipeExtension[] | undefined;
  readonly subRecipes: readonly SubRecipe[];
}

/**
 * Missing and null fields become '', [] or undefined. Lists are passed on as they are, not copied,
 * because buildRecipeFromForm recognises unedited entries by identity.
 */
export function recipeToFormValues(recipe?: Recipe): RecipeFormValues {
  const schema = recipe?.response?.json_schema;
  return {
    title: recipe?.title ?? '',
    description: recipe?.description ?? '',
    instructions: recipe?.instructions ?? '',
    prompt: recipe?.prompt ?? '',
    activities: recipe?.activities ?? [],
    parameters: recipe?.parameters ?? [],
    jsonSchema: schema ? JSON.stringify(schema, null, 2) : '',
    model: recipe?.settings?.nimbrel_model ?? undefined,
    provider: recipe?.settings?.nimbrel_provider ?? undefined,
    extensions: recipe?.extensions ?? undefined,
    subRecipes: recipe?.sub_recipes ?? [],
  };
}

const isBlank = (text: string | undefined) => !text?.trim();

function parseSchema(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // undefined can stand for failure because no JSON text yields it; the text null gives null and
    // counts as a schema.
    return undefined;
  }
}

/** An empty text is valid: the recipe then has no schema. */
export const isSchemaValid = (text: string): boolean =>
  isBlank(text) || parseSchema(text) !== undefined;

/** The recipe can be saved and shared. */
export function isRecipeFormComplete(values: RecipeFormValues): boolean {
  const { title, description, instructions, prompt } = values;
  return !isBlank(title) && !isBlank(description) && !(isBlank(instructions) && isBlank(prompt));
}

export function isRecipeFormValid(values: RecipeFormValues): boolean {
  return isRecipeFormComplete(values) && isSchemaValid(values.jsonSchema);
}

/** Whether the part of the form that is closed at first holds anything that must be seen. */
export function hasAdvancedRecipeOptions(values: RecipeFormValues): boolean {
  // Subrecipes do not count here: a recipe that has them but nothing else of this part gives
  // false.
  const { activities, parameters, extensions, jsonSchema, model, provider } = values;
  return (
    [activities, parameters, extensions ?? []].some((list) => list.length > 0) ||
    [jsonSchema, model, provider].some((text) => !isBlank(text))
  );
}

/**
 * default is a reserved word, hence the name usual. It is kept only if the parameter is optional
 * and the text is not empty. Options are kept only for a select, without the blank ones but
 * otherwise untrimmed: ['a', '', ' b'] becomes ['a', ' b'].
 */
function writeParameter({ default: usual, options, ...rest }: RecipeParameter): RecipeParameter {
  return {
    ...rest,
    ...(rest.requirement === 'optional' && usual && { default: usual }),
    ...(rest.input_type === 'select' &&
      options && { options: options.filter((option) => !isBlank(option)) }),
  };
}

function writeExtension(extension: RecipeExtension): RecipeExtension {
  const { enabled: _enabled, available_tools: tools, ...rest } = extension;
  return Array.isArray(tools) && tools.length > 0 ? { ...rest, available_tools: tools } : rest;
}

function writeSettings(
  { model, provider }: RecipeFormValues,
  settings: Recipe['settings'],
): Recipe['settings'] {
  // Both keys are taken out first, so a cleared model or provider disappears instead of keeping
  // its old value.
  const { nimbrel_model: _model, nimbrel_provider: _provider, ...others } = settings ?? {};
  const written = {
    ...others,
    ...(model && { nimbrel_model: model }),
    ...(provider && { nimbrel_provider: provider }),
  };
  // When no value is left, the settings go as a whole; 0 and false count as values.
  const isSet = Object.values(written).some((value) => value !== undefined && value !== null);
  return isSet ? written : undefined;
}

/**
 * The recipe as the form says. Of an edited one, whatever the form does not show or the user did not
 * change stays as it was written, down to the single entry of a list.
 */
export function buildRecipeFromForm(values: RecipeFormValues, recipe?: Recipe): RecipeDraft {
  // The comparison is with the form's view of the recipe, not the recipe itself, so a null shown
  // as '' is no change. A new recipe has no before, and every field counts as changed.
  const before = recipe && recipeToFormValues(recipe);
  const isChanged = (...fields: (keyof RecipeFormValues)[]) =>
    !before || fields.some((field) => !dequal(values[field], before[field]));
  /** Entries that were not edited are still the recipe's own. */
  const write = <Entry>(
    entries: readonly Entry[],
    own: readonly Entry[] | null | undefined,
    writeEntry: (entry: Entry) => Entry,
  ) => entries.map((entry) => (own?.includes(entry) ? entry : writeEntry(entry)));

  const { title, description, activities, parameters, extensions, subRecipes } = values;
  const schema = parseSchema(values.jsonSchema);
  // The build goes on: text that is no JSON gives no schema, and if the text was changed, response
  // is cleared.
  if (!isSchemaValid(values.jsonSchema)) console.warn('The response schema of a recipe is no JSON');
  // A key that is present but undefined overwrites the recipe's value in the last spread, which is
  // how emptied fields are removed; a key that is left out keeps that value.
  const changes: Partial<RecipeDraft> = {
    ...(isChanged('instructions') && { instructions: values.instructions }),
    ...(isChanged('prompt') && { prompt: values.prompt || undefined }),
    ...(isChanged('activities') && { activities: [...activities] }),
    ...(isChanged('parameters') && {
      parameters: write(parameters, recipe?.parameters, writeParameter),
    }),
    ...(isChanged('jsonSchema') && {
      response: schema === undefined ? undefined : { ...recipe?.response, json_schema: schema },
    }),
    ...(isChanged('subRecipes') && {
      sub_recipes: subRecipes.length > 0 ? [...subRecipes] : undefined,
    }),
    ...(isChanged('extensions') && {
      extensions: extensions && write(extensions, recipe?.extensions, writeExtension),
    }),
    ...(isChanged('model', 'provider') && { settings: writeSettings(values, recipe?.settings) }),
  };
  return { ...recipe, title, description, ...changes };
}

export class RecipeForm {
  readonly values: Store<RecipeFormValues>;
  /**
   * The values at the start, for isEdited. The store begins with this very object, so a change
   * must replace it and never write into it.
   */
  readonly #opened: RecipeFormValues;
  readonly #recipe: Recipe | undefined;
  readonly #describeParameter: (key: string) => string;

  constructor(recipe: Recipe | undefined, describeParameter: (key: string) => string) {
    this.#recipe = recipe;
    this.#describeParameter = describeParameter;
    this.#opened = recipeToFormValues(recipe);
    this.values = createStore(this.#opened);
  }

  get isEdited(): boolean {
    // Compares by content, so text that is typed and deleted again leaves the form unedited.
    return !dequal(this.values.get(), this.#opened);
  }

  build(): RecipeDraft {
    return buildRecipeFromForm(this.values.get(), this.#recipe);
  }

  change(changes: Partial<RecipeFormValues>): void {
    // Merges one level deep: a list must be given whole, and a field given as undefined is
    // cleared.
    this.values.set({ ...this.values.get(), ...changes });
  }

  #createParameter(key: string): RecipeParameter {
    const description = this.#describeParameter(key);
    return { key, description, input_type: 'string', requirement: 'required' };
  }

  /** Gives every placeholder its parameter. Not while a text is typed: each letter would make one. */
  detectParameters(): void {
    const { instructions, prompt, activities, parameters } = this.values.get();
    const merged = syncTemplateParameters(
      parameters,
      [instructions, prompt, ...activities],
      (key) => this.#createParameter(key),
    );
    // The same array comes back when there is nothing to add, and the store is then left alone.
    if (merged !== parameters) this.change({ parameters: merged });
  }

  addParameter(key: string): void {
    const { parameters } = this.values.get();
    // Does not look for the key among the known ones: adding city twice gives two entries, which
    // changeParameter then edits together.
    this.change({ parameters: [...parameters, this.#createParameter(key)] });
  }

  /** Parameters of the same key are one for whoever fills them in, so they change together. */
  changeParameter(key: string, changes: Partial<RecipeParameter>): void {
    const parameters = this.values
      .get()
      .parameters.map((known) => (known.key === key ? { ...known, ...changes } : known));
    this.change({ parameters });
  }

  removeParameter(key: string): void {
    const { parameters } = this.values.get();
    // Takes out every entry of that key. If a text still has its placeholder, the next
    // detectParameters adds it again with a fresh description.
    this.change({ parameters: parameters.filter((known) => known.key !== key) });
  }
}
