// Arbitraries that damage a valid sample in a few places, so that the input gets past a reader's first checks.
import fc from 'fast-check';
import { unzipSync, zipSync } from 'fflate';

/** Deep enough to overflow the stack of a recursive reader. */
const DEPTH = 12_000;
export const DEEP_JSON = '['.repeat(DEPTH) + ']'.repeat(DEPTH);
const NUMBERS = ['0', '-1', '0.5', '2147483648', '99999999999999999999', '1e308', '-1e308'];
const TEXTS = [
  ...NUMBERS,
  '',
  ' ',
  'NaN',
  '__proto__',
  'constructor',
  '../..',
  '%',
  '\0',
  '\ud800',
  '{',
  '[null]',
  'null',
  'https://%',
  '&#x110000;',
  'A0',
  'A1:XFD1048576',
  '*/0',
  ' '.repeat(30_000) + 'x',
  '<'.repeat(30_000),
];
const JSON_TEXTS = [
  ...NUMBERS,
  ...TEXTS.map((text) => JSON.stringify(text)),
  'null',
  'true',
  '[]',
  '{}',
  '[null]',
  '[{}]',
  '[[]]',
  '{"toString":0}',
  '{"__proto__":{"a":1}}',
  DEEP_JSON,
  '{"a":'.repeat(DEPTH) + '0' + '}'.repeat(DEPTH),
];

/** `at` chooses the place, `how` the kind of damage, and `pick` the replacement. */
type Edit = Record<'at' | 'how' | 'pick', number>;
const choice = fc.noBias(fc.nat(1_000_000));
const edits = fc.array(fc.record({ at: choice, how: choice, pick: choice }), { minLength: 1, maxLength: 3 });
const nth = <T>(list: readonly T[], index: number) => list[index % list.length]!;

/** A mutated input, and its changes in words for the failure message. */
export interface Mutant<T> {
  input: T;
  changes: string[];
}

function mutants<T>(samples: T[], apply: (input: T, edit: Edit, note: (change: string) => void) => T) {
  return fc.tuple(fc.nat(samples.length - 1), edits).map(([index, list]): Mutant<T> => {
    const changes = [`sample ${index}`];
    const note = (change: string) => void changes.push(change.slice(0, 200));
    return { input: list.reduce<T>((input, edit) => apply(input, edit, note), samples[index]!), changes };
  });
}

const MEMBER = /"(?:[^"\\]|\\.)*"(?!:)|(?<=[:,[])(?:[-\d][\d.e]*|true|false|null)/g;

/** Replaces, drops, retypes and nests the members of JSON values. The root keeps its type. */
export function mutatedJson<T extends object>(...samples: T[]): fc.Arbitrary<Mutant<T>> {
  return fc.tuple(fc.nat(samples.length - 1), edits).map(([index, list]) => {
    const input = JSON.parse(JSON.stringify(samples[index])) as T;
    const members = membersOf(input, `sample ${index}`);
    const changes = list.map(({ at, how, pick }) => {
      const { parent, key, path } = nth(members, at);
      if (how % 6 === 0) {
        if (Array.isArray(parent)) parent.splice(Number(key), 1);
        else delete parent[key];
        return `${path} dropped`;
      }
      const old = parent[key];
      // Peers often send JSON inside a string.
      const text =
        how % 6 < 3 && typeof old === 'string'
          ? JSON.stringify(replaceMatch(old, /^[[{]/.test(old) ? MEMBER : /\w+/g, how, nth(JSON_TEXTS, pick)))
          : nth(JSON_TEXTS, pick);
      parent[key] = JSON.parse(text);
      return `${path} = ${text.slice(0, 200)}`;
    });
    return { input, changes };
  });
}

type Member = { parent: Record<string, unknown>; key: string; path: string };

function membersOf(value: unknown, path: string): Member[] {
  if (typeof value !== 'object' || value === null) return [];
  const parent = value as Member['parent'];
  return Object.keys(parent).flatMap((key) => [
    { parent, key, path: `${path}.${key}` },
    ...membersOf(parent[key], `${path}.${key}`),
  ]);
}

function replaceMatch(text: string, pattern: RegExp, at: number, replacement: string, note?: (text: string) => void) {
  const matches = [...text.matchAll(pattern)];
  if (matches.length === 0) return text;
  const { index, 0: old } = nth(matches, at);
  note?.(`after "${text.slice(Math.max(0, index - 50), index)}": "${old.slice(0, 60)}" -> "${replacement}"`);
  return text.slice(0, index) + replacement + text.slice(index + old.length);
}

function cut<T extends string | Uint8Array>(input: T, at: number, note: (change: string) => void): T {
  const end = at % (input.length + 1);
  note(`cut at ${end}`);
  return input.slice(0, end) as T;
}

/** Replaces words and signs, or cuts the text short. */
export const mutatedText = (...samples: string[]) =>
  mutants(samples, (text, { at, how, pick }, note) =>
    how % 8 === 0 ? cut(text, at, note) : replaceMatch(text, /\w+|\W/g, at, nth(TEXTS, pick), note),
  );

/** Flips bits, fills fields with ones, or cuts the data short. */
export const mutatedBytes = (...samples: Uint8Array[]) =>
  mutants(samples, (bytes, { at, how, pick }, note) => {
    if (how % 8 === 0) return cut(bytes, at, note);
    const [copy, start] = [Uint8Array.from(bytes), at % bytes.length];
    if (how % 8 < 3) copy.fill(0xff, start, start + 4);
    else copy[start]! ^= 1 << (pick % 8);
    note(`byte ${start} = ${copy[start]}`);
    return copy;
  });

function editXml(xml: string, { at, how, pick }: Edit, note: (change: string) => void): string {
  const kind = how % 16;
  if (kind === 0) return cut(xml, at, note);
  if (kind === 1) return replaceMatch(xml, /(?=<\w)/g, at, '<a>'.repeat(DEPTH) + '</a>'.repeat(DEPTH), note);
  if (kind < 5) return replaceMatch(xml, /<[^<>]+\/>|<([\w:]+)[^<>]*>[^<]*<\/\1>| [\w:]+="[^"]*"/g, at, '', note);
  return replaceMatch(xml, /(?<=(?<!xmlns[\w:]*)=")[^"]*|(?<=>)[^<>]+(?=<)/g, at, nth(TEXTS, pick), note);
}

/** Damages the XML parts of an office file, or drops one. The archive itself stays valid. */
export function mutatedPackage(...samples: Uint8Array[]): fc.Arbitrary<Mutant<Uint8Array<ArrayBuffer>>> {
  const packages = samples.map((sample) => unzipSync(sample));
  return mutants(packages, (parts, edit, note) => {
    // Larger parts are chosen more often.
    const names = Object.entries(parts).flatMap(([name, { length }]) =>
      /\.(xml|rels)$/.test(name) ? Array<string>(Math.min(8, Math.ceil(length / 500))).fill(name) : [],
    );
    const name = nth(names, edit.how >> 4);
    const { [name]: part, ...others } = parts;
    note(name);
    if (edit.pick % 31 === 0) return others;
    return { ...parts, [name]: Buffer.from(editXml(Buffer.from(part!).toString(), edit, note)) };
  }).map(({ input, changes }) => ({ input: zipSync(input, { level: 0 }), changes }));
}
