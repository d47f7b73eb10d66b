/*
 * Defines the tools that the MCP endpoints offer: stateless unit conversion, and notes kept in a
 * stored list. Each tool carries its argument schema and a synchronous run function.
 */
import type { Fields } from '#shared/lib/fields';
import type { Stored } from '../stored.ts';

export interface McpTool {
  name: string;
  description: string;
  /** All of them are required. */
  properties: Record<string, object>;
  /** Throws to report a failed call. */
  run(args: Fields): unknown;
}

/**
 * Each family maps a unit to its size in the family's base, metre or gram. Conversion works only
 * within one family.
 */
const UNITS: Record<string, number>[] = [
  { mm: 0.001, cm: 0.01, m: 1, km: 1000, in: 0.0254, ft: 0.3048, mi: 1609.344 },
  { g: 1, kg: 1000, oz: 28.349523125, lb: 453.59237, jin: 500 },
];
const UNIT_NAMES = UNITS.flatMap((family) => Object.keys(family));
const UNIT = { type: 'string', enum: UNIT_NAMES };

export const UNIT_TOOLS: McpTool[] = [
  {
    name: 'convert',
    description: 'Convert a length or a weight to another unit.',
    properties: { value: { type: 'number' }, from: UNIT, to: UNIT },
    run({ value, from, to }) {
      // Both units must be in the same family, so "kg" to "km" throws. hasOwn keeps inherited
      // names such as "toString" from counting as units.
      const family = UNITS.find((units) => Object.hasOwn(units, String(from)) && Object.hasOwn(units, String(to)));
      if (!family) throw new Error('这两个单位不能互相换算');
      const converted = (Number(value) * family[String(from)]!) / family[String(to)]!;
      // Rounding to 10 significant digits removes floating-point noise; 5 mi to km gives
      // "8.046720000", which Number turns into 8.04672.
      return { value: Number(converted.toPrecision(10)), unit: to };
    },
  },
  { name: 'list_units', description: 'List the known units.', properties: {}, run: () => UNIT_NAMES },
];

export function noteTools(notes: Stored<string[]>): McpTool[] {
  return [
    {
      name: 'add_note',
      description: 'Save a note.',
      properties: { text: { type: 'string' } },
      run({ text }) {
        // The list is changed in place and saved before the reply, so the count includes the new
        // note.
        notes.value.push(String(text));
        notes.saveNow();
        return { saved: text, count: notes.value.length };
      },
    },
    { name: 'list_notes', description: 'List all notes.', properties: {}, run: () => notes.value },
  ];
}
