import type { ModelOption } from '#shared/agent/runtime';
import { fieldsOf, idOf, textOf } from '#shared/lib/fields';

/** Lets the gateway choose the model. */
export const DEFAULT_MODEL_NAME = 'Auto-Model';

export interface ModelCatalogEntry extends Omit<ModelOption, 'id' | 'label'> {
  /** Display name. */
  name: string;
  /** The model id sent in requests. Unique within a catalogue. */
  value: string;
}

export const MAX_MODEL_NAME_LENGTH = 200;

export function validateModelValue(value: string): void {
  if (value.length > MAX_MODEL_NAME_LENGTH) throw new Error('模型名过长（最多 200 字符）');
  if (/[\s"'`]/.test(value)) throw new Error(`模型名不能包含空格或引号: ${value}`);
}

function normalizeModelInput(raw: unknown): string[] | undefined {
  const given: unknown[] = Array.isArray(raw) ? raw : [raw];
  const modes = given.filter((mode) => typeof mode === 'string').map((mode) => mode.trim().toLowerCase());
  const distinct = [...new Set(modes)].filter(Boolean);
  return distinct.length > 0 ? distinct : undefined;
}

/** Parses a stored or remote entry. Returns undefined if the name or value is missing. */
export function parseCatalogEntry(raw: unknown): ModelCatalogEntry | undefined {
  // Older files list plain names.
  const record = fieldsOf(typeof raw === 'string' ? { name: raw, value: raw } : raw);
  const name = textOf(record.name);
  const value = textOf(record.value);
  if (!name || !value) return undefined;

  const rate = idOf(record.rate);
  const description = textOf(record.description);
  const gray = record.gray === true;
  const disabledReason = gray && textOf(record.disabledReason);
  const input = normalizeModelInput(record.input);
  return {
    name,
    value,
    ...(rate && { rate }),
    ...(description && { description }),
    ...(gray && { gray }),
    ...(disabledReason && { disabledReason }),
    ...(input && { input }),
  };
}

/** Deduplicates by value, keeping the first entry. */
export function distinctEntries(entries: (ModelCatalogEntry | undefined)[]): ModelCatalogEntry[] {
  const byValue = new Map<string, ModelCatalogEntry>();
  for (const entry of entries) {
    if (entry && !byValue.has(entry.value)) byValue.set(entry.value, entry);
  }
  return [...byValue.values()];
}
