/** The gateway picks the model itself. */
export const DEFAULT_MODEL_NAME = 'Auto-Model';

export interface ModelCatalogEntry {
  /** The label for the user. */
  name: string;
  /** The id that is sent; unique in a catalogue. */
  value: string;
  rate?: string;
  description?: string;
  /** Shown but not selectable. */
  gray?: true;
  disabledReason?: string;
  /** The kinds of input that the model takes; never empty. */
  input?: string[];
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

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** An entry from a file or from the cloud; undefined when it names no model. */
export function parseCatalogEntry(raw: unknown): ModelCatalogEntry | undefined {
  // Older files list the names alone.
  const record = (typeof raw === 'string' ? { name: raw, value: raw } : (raw ?? {})) as Record<string, unknown>;
  const name = trimmed(record.name);
  const value = trimmed(record.value);
  if (!name || !value) return undefined;

  const rate = typeof record.rate === 'number' ? String(record.rate) : trimmed(record.rate);
  const description = trimmed(record.description);
  const gray = record.gray === true;
  const disabledReason = gray ? trimmed(record.disabledReason) : '';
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

/** The first entry of each value. */
export function distinctEntries(entries: (ModelCatalogEntry | undefined)[]): ModelCatalogEntry[] {
  const byValue = new Map<string, ModelCatalogEntry>();
  for (const entry of entries) {
    if (entry && !byValue.has(entry.value)) byValue.set(entry.value, entry);
  }
  return [...byValue.values()];
}
