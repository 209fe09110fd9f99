/*
 * Rewrites a JSON schema into a small set of words, for use as the arguments of a tool. The top is
 * resolved first and its choices are merged into one record, since arguments are always an object;
 * below that, `toPlain` works down part by part and either keeps a choice as `anyOf` or describes
 * a single type. References are replaced by what they point to. One `Reading` goes along, with the
 * root for lookups, the number of parts still allowed and the references being read, and the last
 * two keep the result finite.
 */
import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject } from '../contracts.ts';

/** Each provider knows these. The others only bound what is checked at the call anyway. */
const WORDS = ['default', 'minimum', 'maximum', 'minLength', 'maxLength', 'minItems', 'maxItems'];
const ANYTHING = { anyOf: ['string', 'number', 'boolean', 'object'].map((type) => ({ type })) };
/** Few references can stand for very many parts. */
const MOST_PARTS = 1_000;

interface Reading {
  /**
   * References are looked up from here, however deep they stand.
   */
  root: JsonObject;
  /**
   * Counts down over the whole schema, not for each branch.
   */
  left: number;
  /** The references within which the reader is: a schema may hold itself. */
  open: string[];
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Bounds that hardly a value breaks only cost room, and the call is checked in any case. */
function isTelling(word: string, value: unknown): boolean {
  // Defaults such as false, 0, an empty text or {} are dropped, while an empty list stays.
  if (word === 'default') return Boolean(value) && JSON.stringify(value) !== '{}';
  // A `minLength` of 1 is dropped and one of 2 stays. A negative `minimum` goes on to the next
  // line, which keeps -5 and drops -1000.
  if (word.startsWith('min') && Number(value) >= 0) return Number(value) > 1;
  return typeof value === 'number' && Math.abs(value) <= 100;
}

/** The schema of a tool's arguments, in words that every provider takes. */
export function plainSchema(schema: unknown): JsonObject {
  if (!isObject(schema)) return {};
  const reading = { root: schema, left: MOST_PARTS, open: [] };
  // This uses the outermost reading itself, so references followed at the top stay open for
  // everything below.
  const whole = resolve(schema, reading);
  return toPlain(joinChoices(whole, choicesOf(whole), reading), reading);
}

/** Puts what a schema refers to in the place of the reference, and the parts of one together. */
function resolve(schema: unknown, reading: Reading): JsonObject {
  if (!isObject(schema)) return {};
  const { $ref, allOf, ...own } = schema;
  // The order decides who wins in `join`: the target of the reference first, then the `allOf`
  // parts, and the schema's own words last.
  const parts = [...(typeof $ref === 'string' ? [follow($ref, reading)] : []), ...listOf(allOf)];
  return [...parts.map((part) => resolve(part, reading)), own].reduce(join);
}

function follow(reference: string, { root, open }: Reading): unknown {
  // A reference met again inside itself ends as a bare object; following it would never stop.
  if (open.includes(reference)) return { type: 'object' };
  open.push(reference);
  let target: unknown = root;
  for (const name of reference.split('/').slice(1)) {
    // `~1` has to be replaced before `~0`: '~01' stands for '~1', and the other order would make
    // it '/'.
    const key = decodeURIComponent(name).replaceAll('~1', '/').replaceAll('~0', '~');
    // A path that leads nowhere gives undefined, which `resolve` turns into an empty schema.
    target = isObject(target) ? target[key] : undefined;
  }
  return target;
}

function join(one: JsonObject, other: JsonObject): JsonObject {
  const [properties, others] = [one['properties'], other['properties']];
  // Both sides must hold at once, so the required names add up, each kept once.
  const required = new Set([...listOf(one['required']), ...listOf(other['required'])]);
  return {
    ...one,
    ...other,
    ...(isObject(properties) && isObject(others) && { properties: { ...properties, ...others } }),
    ...(required.size > 0 && { required: [...required] }),
  };
}

function choicesOf({ anyOf, oneOf, type }: JsonObject): unknown[] {
  // A list of types wins over `anyOf`: ['array', 'null'] becomes two choices with one type each.
  if (Array.isArray(type)) return type.map((one: unknown) => ({ type: one }));
  return [...listOf(anyOf), ...listOf(oneOf)];
}

/** One record that has room for each choice. */
function joinChoices(
  { anyOf: _any, oneOf: _one, type: _type, ...own }: JsonObject,
  choices: readonly unknown[],
  reading: Reading,
): JsonObject {
  const records = choices.map((choice) => resolve(choice, reading));
  const [first, ...others] = records.map(({ required }) => listOf(required));
  // A field is required only if each choice requires it: from [a, b] and [a, c] only a is left.
  // Without choices this is undefined.
  const always = first?.filter((name) => others.every((names) => names.includes(name)));
  const properties = records.map((record) => record['properties']).filter(isObject);
  const joined = { properties: Object.assign({}, ...properties) as JsonObject, required: always };
  // The record's own fields replace those of the same name from the choices, and its own required
  // names are added.
  return { type: 'object', ...join(joined, own) };
}

function toPlain(schema: unknown, outer: Reading): JsonObject {
  outer.left -= 1;
  if (outer.left < 0) return { type: 'object' };
  // The copied list lets sibling parts follow the same reference, each for itself. The count is
  // copied too, so it has to be written back below.
  const reading = { ...outer, open: [...outer.open] };
  const whole = resolve(schema, reading);
  const choices = choicesOf(whole);
  // A record with fields beside its choices is merged into one. With a type list such as
  // ['object', 'null'] it is not, so that null remains a choice.
  const isRecord = isObject(whole['properties']) && !Array.isArray(whole['type']);
  const plain =
    choices.length > 0 && !isRecord
      ? choose(whole, choices, reading)
      : describe(isRecord ? joinChoices(whole, choices, reading) : whole, reading);
  outer.left = reading.left;
  return plain;
}

/** What holds for all choices goes into each: some providers take no type beside them. */
function choose(whole: JsonObject, choices: readonly unknown[], reading: Reading): JsonObject {
  const { anyOf: _any, oneOf: _one, type, description, default: usual, ...shared } = whole;
  const common = Array.isArray(type) || type === undefined ? shared : { ...shared, type };
  const anyOf = choices.map((choice) => {
    // Null stays as it is, since words such as `items` mean nothing beside it.
    const isNull = isObject(choice) && choice['type'] === 'null';
    // The choice comes second, so its words win over the common ones. The type 'string' beside {
    // enum: ['x'] } gives a choice with both.
    return isNull ? choice : toPlain({ allOf: [common, choice] }, reading);
  });
  const only = anyOf.length === 1 ? anyOf[0] : { anyOf };
  return {
    ...only,
    ...(typeof description === 'string' && { description }),
    ...(isTelling('default', usual) && { default: usual }),
  };
}

function describe(whole: JsonObject, reading: Reading): JsonObject {
  const { properties, items, prefixItems, format } = whole;
  const values = 'const' in whole ? [whole['const']] : listOf(whole['enum']);
  const texts = values.filter((value) => typeof value === 'string' && value !== '');
  // Null and empty texts may stand among the values but are left out of `enum`. Values such as [1,
  // 2] move into the description as 'One of [1,2].'
  const isOfTexts =
    texts.length > 0 &&
    values.every((value) => value === null || value === '' || typeof value === 'string');
  const type = whole['type'] ?? guessType(whole, isOfTexts);
  const description = [
    whole['description'],
    values.length > 0 && !isOfTexts && `One of ${JSON.stringify(values)}.`,
    typeof format === 'string' && `Format: ${format}.`,
  ].filter((text) => typeof text === 'string' && text !== '');
  const words = WORDS.filter((word) => isTelling(word, whole[word]));
  // The result is built up from known words, so others, such as `title` or `exclusiveMinimum`,
  // fall away without being named.
  return {
    ...(type === undefined ? ANYTHING : { type }),
    ...(description.length > 0 && { description: description.join(' ') }),
    ...Object.fromEntries(words.map((word) => [word, whole[word]])),
    ...(isOfTexts && { enum: texts }),
    ...(type === 'object' && isObject(properties) && describeFields(properties, whole, reading)),
    ...(type === 'array' && { items: describeItems(prefixItems ?? items, reading) }),
  };
}

function guessType({ properties, items, prefixItems }: JsonObject, isOfTexts: boolean) {
  if (isObject(properties)) return 'object';
  if (items !== undefined || prefixItems !== undefined) return 'array';
  return isOfTexts ? 'string' : undefined;
}

function describeFields(properties: JsonObject, { required }: JsonObject, reading: Reading) {
  const fields = Object.entries(properties).map(([name, field]) => [name, toPlain(field, reading)]);
  // A required name without a field of its own is dropped.
  const needed = listOf(required).filter((name) => typeof name === 'string' && name in properties);
  return {
    properties: Object.fromEntries(fields) as JsonObject,
    ...(needed.length > 0 && { required: needed }),
  };
}

/** Each place of a list may have a schema of its own; here all places take all of them. */
function describeItems(items: unknown, reading: Reading): JsonObject {
  if (!Array.isArray(items)) return toPlain(items, reading);
  // Equal schemas fall together by their JSON text, so two places that both take a text give one
  // plain `items` and no `anyOf`.
  const kinds = new Map(
    items.map((item) => toPlain(item, reading)).map((kind) => [JSON.stringify(kind), kind]),
  );
  const [only, ...others] = kinds.values();
  return others.length === 0 ? (only ?? {}) : { anyOf: [...kinds.values()] };
}
