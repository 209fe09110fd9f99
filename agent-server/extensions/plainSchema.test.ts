/*
 * Checks the schema simplifier with pairs of a given schema and the plain one expected from it.
 * The cases go from single words through lists and choices to references, and each runs as a test
 * of its own under its title.
 */
import { expect, test } from 'vitest';
import { plainSchema } from './plainSchema.ts';

const record = (properties: object, more = {}) => ({ type: 'object', properties, ...more });
const text = { type: 'string' };

// Each row holds a title, the given schema and the plain one. Where the top is a choice between
// records needing a and b or a and c, only a stays required, as it alone is in both. In the case
// with references, `gone` is dropped because no property has that name, and the inner list ends in
// a bare object because `node` is already being read.
test.for<[string, object, object]>([
  [
    'words that some providers refuse',
    record({ a: { ...text, title: 'A', const: 'x' }, b: { type: 'integer', exclusiveMinimum: 0 } }),
    record({ a: { ...text, enum: ['x'] }, b: { type: 'integer' } }),
  ],
  [
    'values that are no texts, and a format',
    record({ a: { enum: [1, 2], type: 'integer' }, b: { ...text, format: 'date' } }),
    record({
      a: { type: 'integer', description: 'One of [1,2].' },
      b: { ...text, description: 'Format: date.' },
    }),
  ],
  [
    'lists without items and with one schema for each place',
    record({ a: { type: 'array' }, b: { type: 'array', prefixItems: [text, text] } }),
    record({
      a: { type: 'array', items: { anyOf: expect.any(Array) as unknown } },
      b: { type: 'array', items: text },
    }),
  ],
  [
    'a choice between records at the top',
    {
      oneOf: [
        record({ a: text, b: text }, { required: ['a', 'b'] }),
        record({ a: text, c: text }, { required: ['a', 'c'] }),
      ],
    },
    record({ a: text, b: text, c: text }, { required: ['a'] }),
  ],
  [
    'a type beside a choice, and a list of types',
    record({
      a: { type: 'string', anyOf: [{ enum: ['x'] }, { maxLength: 3 }] },
      b: { type: ['array', 'null'], items: text, description: 'B' },
    }),
    record({
      a: {
        anyOf: [
          { ...text, enum: ['x'] },
          { ...text, maxLength: 3 },
        ],
      },
      b: { anyOf: [{ type: 'array', items: text }, { type: 'null' }], description: 'B' },
    }),
  ],
  [
    'references, also to itself, and a field that is required but not there',
    {
      $ref: '#/$defs/node',
      $defs: {
        name: text,
        node: record(
          {
            name: { $ref: '#/$defs/name' },
            inner: { type: 'array', items: { $ref: '#/$defs/node' } },
          },
          { required: ['name', 'gone'] },
        ),
      },
    },
    record(
      { name: text, inner: { type: 'array', items: { type: 'object' } } },
      { required: ['name'] },
    ),
  ],
  ['a schema of nothing', {}, record({})],
])('%s', ([, given, plain]) => {
  // `toEqual` passes over keys whose value is undefined, but an extra word with a value fails.
  expect(plainSchema(given)).toEqual(plain);
});
