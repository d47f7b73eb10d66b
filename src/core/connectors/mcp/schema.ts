/*
 * Decides whether a server's schema may be used, and whether a value fits it. `validSchema`
 * measures the schema as JSON and then walks it with a shared count of values. `inputValid` walks
 * schema and value together: constants, types and branches are checked first, then the keywords
 * for the kind of value at hand. The recursion through branches, members and items passes on a
 * depth, which bounds the whole check.
 */
import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';
import { compactJson } from './values.ts';

const MAX_SCHEMA_LENGTH = 65_536;
const MAX_SCHEMA_VALUES = 2000;
const MAX_DEPTH = 20;
const FORBIDDEN_NAMES = ['__proto__', 'constructor', 'prototype'];

/**
 * A map finds nothing for a type such as "toString", where a plain object would find an inherited
 * function.
 */
const TYPE_TESTS = new Map<unknown, (value: unknown) => boolean>([
  ['null', (value) => value === null],
  ['object', isFields],
  ['array', Array.isArray],
  ['integer', Number.isSafeInteger],
  ['number', Number.isFinite],
  ['string', (value) => typeof value === 'string'],
  ['boolean', (value) => typeof value === 'boolean'],
]);

/**
 * Only own names count, because ordinary objects inherit `constructor`.
 */
const hasForbiddenName = (value: object) => FORBIDDEN_NAMES.some((name) => Object.hasOwn(value, name));

/** Whether a server's schema is small and plain enough to check arguments against. */
export function validSchema(schema: unknown): boolean {
  // A schema without a JSON form has no length, counts as infinitely long and is refused.
  if ((compactJson(schema)?.length ?? Infinity) > MAX_SCHEMA_LENGTH) return false;
  let visits = 0;
  function visit(value: unknown, depth: number): boolean {
    // The schema itself is at depth 0 and counts as the first value. `every` stops at the first
    // `false`, so an oversized schema isn't walked to its end.
    if (++visits > MAX_SCHEMA_VALUES || depth > MAX_DEPTH) return false;
    if (typeof value !== 'object' || value === null) return true;
    return !hasForbiddenName(value) && Object.values(value).every((child) => visit(child, depth + 1));
  }
  return visit(schema, 0);
}

/** Checks a subset of JSON Schema. Other keywords, and keywords of the wrong form, are left to the server. */
export function inputValid(schema: Fields, value: unknown, depth = 0): boolean {
  // Branches add to the depth even though they look at the same value again.
  if (depth > MAX_DEPTH || !constantsHold(schema, value) || !typeHolds(schema, value)) return false;
  if (!branchesHold(schema, value, depth)) return false;
  if (isFields(value)) return membersHold(schema, value, depth);
  // Lengths are counted in UTF-16 units, so an emoji can count as 2.
  if (typeof value === 'string') return within(value.length, schema.minLength, schema.maxLength);
  if (typeof value === 'number') return within(value, schema.minimum, schema.maximum);
  if (!Array.isArray(value)) return true;
  const { items, minItems, maxItems } = schema;
  if (!within(value.length, minItems, maxItems)) return false;
  return !isFields(items) || value.every((item) => inputValid(items, item, depth + 1));
}

function constantsHold(schema: Fields, value: unknown): boolean {
  // `const` is treated as a list of one. Looking for the own key keeps `const: null` apart from a
  // schema without `const`.
  const lists = [schema.enum, Object.hasOwn(schema, 'const') && [schema.const]].filter(Array.isArray);
  if (lists.length === 0) return true;
  const text = compactJson(value);
  // Values are compared as JSON text, so `{a: 1, b: 2}` doesn't equal `{b: 2, a: 1}`. If both
  // keywords are present, both must match.
  return lists.every((list) => list.some((item) => compactJson(item) === text));
}

function typeHolds({ type }: Fields, value: unknown): boolean {
  if (typeof type !== 'string' && !Array.isArray(type)) return true;
  // One matching name is enough: `['string', 'null']` accepts null. Unknown names match nothing.
  return [type].flat().some((name) => TYPE_TESTS.get(name)?.(value));
}

function branchesHold({ allOf, anyOf, oneOf }: Fields, value: unknown, depth: number): boolean {
  // A branch that isn't an object never holds, not even `true`.
  const holds = (branch: unknown) => isFields(branch) && inputValid(branch, value, depth + 1);
  return (
    (!Array.isArray(allOf) || allOf.every(holds)) &&
    (!Array.isArray(anyOf) || anyOf.some(holds)) &&
    (!Array.isArray(oneOf) || oneOf.filter(holds).length === 1)
  );
}

function membersHold(schema: Fields, value: Fields, depth: number): boolean {
  const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
  // `hasOwn` keeps an inherited `toString` from passing for a required argument.
  if (!required.every((name) => typeof name === 'string' && Object.hasOwn(value, name))) return false;
  if (hasForbiddenName(value)) return false;
  const properties = fieldsOf(schema.properties);
  return Object.entries(value).every(([name, member]) => {
    // Only a literal `false` forbids unlisted names. A schema in its place isn't applied.
    if (!Object.hasOwn(properties, name)) return schema.additionalProperties !== false;
    const entry = properties[name];
    return !isFields(entry) || inputValid(entry, member, depth + 1);
  });
}

/**
 * Both bounds are inclusive, and one that isn't a number is ignored.
 */
function within(value: number, min: unknown, max: unknown): boolean {
  return (typeof min !== 'number' || value >= min) && (typeof max !== 'number' || value <= max);
}
