/*
 * Decides what a recipe's parameter form starts with and whether its values may be used. Both
 * paths share one validity check, so a value that the form would refuse is not filled in
 * beforehand either. Values are kept as strings, also for numbers and booleans, and a missing map
 * entry means that nothing was entered.
 */
import type { RecipeParameter } from '../../agent/records/recipes.ts';

export type ParameterValues = Readonly<Record<string, string>>;

export function isRequiredParameter({ requirement }: RecipeParameter): boolean {
  // Anything but 'optional' counts as required, including 'user_prompt'.
  return requirement !== 'optional';
}

export const parameterLabel = ({ description, key }: RecipeParameter): string => description || key;

function isValidParameterValue(parameter: RecipeParameter, value: string): boolean {
  const { input_type: type, options } = parameter;
  // A select without options has nothing to compare with, so it accepts every value.
  if (type === 'select') return !options?.length || options.includes(value);
  if (type === 'boolean') return value === 'true' || value === 'false';
  if (type !== 'number') return true;
  // The pattern wants digits after a point, so '-.5e3' passes and '1.' fails. '1e999' fits the
  // pattern but becomes Infinity, which the second check refuses.
  return /^-?(?:\d+(?:\.\d+)?|\.\d+)(?:e[+-]?\d+)?$/i.test(value) && Number.isFinite(Number(value));
}

/** What the form starts with: defaults of optional parameters, then what a link already said. */
export function initialParameterValues(
  parameters: readonly RecipeParameter[],
  given: ParameterValues = {},
): Map<string, string> {
  const values = new Map<string, string>();
  for (const parameter of parameters) {
    const { key, input_type: type, default: usual } = parameter;
    // A link must not be able to name a local file, so the user has to choose it.
    if (type === 'file') continue;
    // The default of a required parameter is held back, so that the user enters a value knowingly.
    const offered = [isRequiredParameter(parameter) ? undefined : usual];
    if (Object.hasOwn(given, key)) offered.push(given[key]);
    for (const value of offered) {
      // The later valid value wins. With default 'a' and a link that says 'b', the result is 'b';
      // if 'b' is invalid, 'a' stays.
      if (typeof value === 'string' && isValidParameterValue(parameter, value)) {
        values.set(key, value);
      }
    }
  }
  return values;
}

/** The error text of a parameter, or nothing. */
function checkParameter(parameter: RecipeParameter, value: string | undefined): string | undefined {
  const label = parameterLabel(parameter);
  // Blanks alone do not count as a value.
  if (isRequiredParameter(parameter) && !value?.trim()) return `${label} is required`;
  // A default that is no valid value would reach the recipe unseen.
  const checked = value ?? parameter.default ?? undefined;
  const isValid = checked === undefined || isValidParameterValue(parameter, checked);
  return isValid ? undefined : `${label} has an invalid value`;
}

export function checkParameters(
  parameters: readonly RecipeParameter[],
  values: ReadonlyMap<string, string>,
): Map<string, string> {
  const errors = new Map<string, string>();
  for (const parameter of parameters) {
    const error = checkParameter(parameter, values.get(parameter.key));
    // Only faulty parameters get an entry, so an empty map means that the form may be sent.
    if (error) errors.set(parameter.key, error);
  }
  return errors;
}
