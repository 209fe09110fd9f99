/*
 * Turns a flat JSON schema into form fields, checks what is entered and builds the answer.
 * `readFormFields` comes first; its fields then go to `checkField` with single values and to
 * `formAnswer` with all of them. In between, an empty text stands for a field left open, and a
 * choice is held as text until `formAnswer` finds the schema's own value again. `formAnswer`
 * checks nothing itself, so `checkField` has to run before it.
 */
import type { ElicitationContentValue } from '@agentclientprotocol/sdk';
import { isObject } from '../../../shared/jsonObject.ts';
import type { JsonObject } from '../../agent/message.ts';

export type FormValue = string | number | boolean;
export type FormValues = Readonly<Record<string, FormValue>>;

export interface FormField {
  readonly key: string;
  readonly kind: 'choice' | 'boolean' | 'number' | 'integer' | 'text';
  readonly isRequired: boolean;
  readonly description?: string | undefined;
  readonly initial: FormValue;
  /** What a choice offers; the form shows them as texts. */
  readonly options: readonly ElicitationContentValue[];
  readonly minLength?: number | undefined;
  readonly maxLength?: number | undefined;
  readonly minimum?: number | undefined;
  readonly maximum?: number | undefined;
  /** An empty text says something else than no answer. */
  readonly mayBeEmpty: boolean;
}

export type FormFault =
  | { readonly rule: 'fieldRequired' }
  | { readonly rule: 'minLength' | 'maxLength' | 'minimum' | 'maximum'; readonly limit: number };

const isFormValue = (value: unknown): value is FormValue =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean';

/**
 * A limit that is not a number is treated as absent.
 */
const numberIn = (schema: JsonObject, key: string): number | undefined => {
  const value = schema[key];
  return typeof value === 'number' ? value : undefined;
};

/**
 * An `enum` outranks the type: `{ type: 'integer', enum: [1, 2] }` is a choice. Types not named
 * here fall back to a text field.
 */
function kindOf(schema: JsonObject): FormField['kind'] {
  if (Array.isArray(schema['enum'])) return 'choice';
  const { type } = schema;
  return type === 'boolean' || type === 'number' || type === 'integer' ? type : 'text';
}

/**
 * The schema's default wins. Otherwise a number starts at its minimum or 0, so `{ type: 'integer',
 * minimum: 3 }` starts at 3, and a required choice starts at its first option, as it has no empty
 * entry.
 */
function initialValue(field: Omit<FormField, 'initial'>, schema: JsonObject): FormValue {
  const { default: given } = schema;
  // A choice compares texts, so a default of 2 becomes '2'.
  if (isFormValue(given)) return field.kind === 'choice' ? String(given) : given;
  if (field.kind === 'boolean') return false;
  if (field.kind === 'number' || field.kind === 'integer') return field.minimum ?? 0;
  return field.kind === 'choice' && field.isRequired ? String(field.options[0] ?? '') : '';
}

function readField(key: string, schema: JsonObject, isRequired: boolean): FormField {
  const { enum: options, description, format, pattern } = schema;
  const kind = kindOf(schema);
  const minLength = numberIn(schema, 'minLength');
  // Options that are null or objects are dropped. `mayBeEmpty` holds only for texts whose schema
  // sets no `format`, no `pattern` and no minimum length above 0, since an empty text might break
  // those.
  const field = {
    key,
    kind,
    isRequired,
    description: typeof description === 'string' && description ? description : undefined,
    options: Array.isArray(options) ? options.filter(isFormValue) : [],
    minLength,
    maxLength: numberIn(schema, 'maxLength'),
    minimum: numberIn(schema, 'minimum'),
    maximum: numberIn(schema, 'maximum'),
    mayBeEmpty: kind === 'text' && !minLength && format === undefined && pattern === undefined,
  };
  return { ...field, initial: initialValue(field, schema) };
}

/** The fields of a flat JSON schema, in its order. */
export function readFormFields(schema: JsonObject): FormField[] {
  const { properties, required } = schema;
  if (!isObject(properties)) return [];
  const requiredKeys = new Set<unknown>(Array.isArray(required) ? required : []);
  // A property that is not an object still gets a field, a plain text one.
  return Object.entries(properties).map(([key, property]) =>
    readField(key, isObject(property) ? property : {}, requiredKeys.has(key)),
  );
}

export function checkField(field: FormField, value: FormValue | undefined): FormFault | undefined {
  const { kind, isRequired, minLength, maxLength, minimum, maximum } = field;
  // 0 and `false` are answers and pass. A required text may not be empty, even where `mayBeEmpty`
  // is true.
  if (value === undefined || value === '')
    return isRequired ? { rule: 'fieldRequired' } : undefined;
  if (kind === 'text' && typeof value === 'string') {
    // Schemas count characters, not code units.
    const length = Array.from(value).length;
    // The limits themselves are allowed. '😀' has two code units but counts as one, so it fails a
    // minimum of 2.
    if (minLength !== undefined && length < minLength)
      return { rule: 'minLength', limit: minLength };
    if (maxLength !== undefined && length > maxLength)
      return { rule: 'maxLength', limit: maxLength };
  }
  // Goes by the type of the value, not the kind of field.
  if (typeof value === 'number') {
    if (minimum !== undefined && value < minimum) return { rule: 'minimum', limit: minimum };
    if (maximum !== undefined && value > maximum) return { rule: 'maximum', limit: maximum };
  }
  return undefined;
}

/** What is typed into a number field; an empty text stands for no number. */
export function readNumber(kind: FormField['kind'], text: string): number | '' {
  // Both parsers read the leading number and ignore the rest: '12.7' gives 12 for an integer. An
  // empty text gives NaN, which becomes '' below.
  const value = kind === 'integer' ? Number.parseInt(text, 10) : Number.parseFloat(text);
  return Number.isFinite(value) ? value : '';
}

/** The answer, without the fields that were left open: their schema allows no empty text. */
export function formAnswer(
  fields: readonly FormField[],
  values: FormValues,
): Record<string, ElicitationContentValue> {
  const answer: [string, ElicitationContentValue][] = [];
  for (const { key, kind, options, mayBeEmpty } of fields) {
    const value = values[key];
    // An optional text without further rules is sent as ''; an empty number or choice is left out.
    if (value === undefined || (value === '' && !mayBeEmpty)) continue;
    // For options 1 and 2, the value '2' finds the number 2, which is what the schema expects.
    const option = kind === 'choice' ? options.find((offered) => String(offered) === value) : value;
    // `??` keeps an option of 0 or `false`. A value that matches no option is sent as it stands.
    answer.push([key, option ?? value]);
  }
  return Object.fromEntries(answer);
}
