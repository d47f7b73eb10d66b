/*
 * Pins down the limits of `validSchema` and the keywords that `inputValid` understands. Each row
 * pairs an accepted value with a refused one, so a check that always gives the same answer fails.
 */
import { expect, test } from 'vitest';
import type { Fields } from '#shared/lib/fields';
import { inputValid, validSchema } from './schema.ts';

const nested = (depth: number): unknown => JSON.parse(`${'['.repeat(depth)}0${']'.repeat(depth)}`);

// The quotes count towards the length, so 65,534 characters reach the limit of 65,536. The array
// itself counts as a value, so 1999 zeros make 2000.
test.each([
  ['length', 'x'.repeat(65_534), 'x'.repeat(65_535)],
  ['count', Array.from({ length: 1999 }, () => 0), Array.from({ length: 2000 }, () => 0)],
  ['depth', nested(20), nested(21)],
  ['names', { properties: { name: {} } }, { properties: { constructor: {} } }],
])('a schema is bounded in its %s', (_, accepted, refused) => {
  expect([validSchema(accepted), validSchema(refused)]).toEqual([true, false]);
});

// In the `oneOf` row, 6 fits only the first branch but 3 fits both. The emoji has a `length` of 2,
// and the `minItems` given as text is ignored.
test.each<[Fields, unknown, unknown]>([
  [{ enum: [{ a: 1, b: 2 }] }, { a: 1, b: 2 }, { b: 2, a: 1 }],
  [{ const: null }, null, 0],
  [{ type: 'integer' }, 1, 2 ** 53],
  [{ type: ['string', 'null', 'toString'] }, null, 1],
  [{ oneOf: [{ minimum: 0 }, { maximum: 5 }] }, 6, 3],
  [{ anyOf: [{ allOf: [true] }, { type: 'string' }] }, 'a', 1],
  [{ required: ['toString'] }, { toString: 1 }, {}],
  [{}, { a: 1 }, JSON.parse('{"__proto__":1}')],
  [{ properties: { a: true }, additionalProperties: false }, { a: 1 }, { toString: 1 }],
  [{ properties: { a: { items: { maxLength: 1 }, minItems: '9' } } }, { a: ['字'] }, { a: ['😀'] }],
])('%j accepts %j and refuses %j', (schema, accepted, refused) => {
  expect([inputValid(schema, accepted), inputValid(schema, refused)]).toEqual([true, false]);
});
