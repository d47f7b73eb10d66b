/*
 * Turns untrusted directory data into typed entries, and reads the copy of it that a window has
 * stored. Validation runs from the directory through its entries to their categories and examples,
 * and a structural error in one entry refuses the whole directory. Texts and addresses pass
 * through cleaning helpers that yield undefined for unusable values. The snapshot reader runs the
 * same validation on what it finds and turns a failure into "no snapshot".
 */
import { fieldsOf, isFields } from '../lib/fields.ts';
import { parseJson } from '../lib/json.ts';
import type { ConnectorCategory, ConnectorDirectory, ConnectorDirectoryEntry } from './connectors.ts';
import { connectorPackUrl, validConnectorId } from './ids.ts';

export const CONNECTOR_SNAPSHOT_PREFIX = 'zarn.connector-directory.';
/**
 * A stored copy with another version is ignored, so a change to this number discards the copies
 * that windows hold.
 */
export const CONNECTOR_SNAPSHOT_VERSION = 4;
export const MAX_TITLE_LENGTH = 64;

/** Returns one trimmed line of at most `limit` characters, or undefined if nothing is left. */
export function displayText(value: unknown, limit = 500): string | undefined {
  if (typeof value !== 'string') return undefined;
  // A run of control or text-direction characters becomes one space, so a text can't break the
  // line or reorder what is displayed around it.
  const line = value.replaceAll(/[\p{Cc}\u202A-\u202E\u2066-\u2069]+/gu, ' ').trim();
  // Cuts by code points, so an emoji made of a surrogate pair isn't split. The cut can leave a
  // space at the end, hence the second trim: "ab cd" with a limit of 3 becomes "ab ", then "ab".
  return Array.from(line).slice(0, limit).join('').trimEnd() || undefined;
}

export function displayTexts(values: readonly string[]): string[] {
  return values.flatMap((value) => displayText(value) ?? []);
}

/** Returns the address if the window may load an icon from it. */
export function remoteConnectorIcon(value: unknown): string | undefined {
  return typeof value === 'string' && value.length <= 2048 ? connectorPackUrl(value) : undefined;
}

/**
 * Does no conversion: "1" is refused, as are NaN and the infinities.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** Throws at the first violation. An optional field with an unusable value is left out instead. */
export function validateConnectorDirectory(value: unknown): ConnectorDirectory {
  if (!isFields(value) || !Array.isArray(value.entries)) throw new Error('连接器目录快照无效');
  const seen = new Set<string>();
  return { entries: value.entries.map((entry) => validateEntry(entry, seen)) };
}

function validateEntry(value: unknown, seen: Set<string>): ConnectorDirectoryEntry {
  const { id, order, categories, examples, ...rest } = fieldsOf(value);
  // A repeated id is an error here, not a duplicate to drop.
  if (!validConnectorId(id) || seen.has(id) || !isNumber(order) || !Array.isArray(categories)) {
    throw new Error('连接器目录条目无效');
  }
  seen.add(id);
  return {
    id,
    order,
    categories: categories.map(validateCategory),
    packUrl: connectorPackUrl(rest.packUrl),
    contentId: displayText(rest.contentId, 32),
    title: displayText(rest.title, MAX_TITLE_LENGTH),
    description: displayText(rest.description),
    icon: remoteConnectorIcon(rest.icon),
    examples: examples === undefined ? undefined : validateExamples(examples),
  };
}

function validateCategory(value: unknown): ConnectorCategory {
  const { id, name, order, contentOrder } = fieldsOf(value);
  if (typeof id !== 'string' || typeof name !== 'string' || !isNumber(order)) throw new Error('连接器栏目无效');
  if (contentOrder !== undefined && !isNumber(contentOrder)) throw new Error('连接器栏目排序无效');
  // A name with nothing left after cleaning becomes an empty string; only a wrong type is refused.
  return { id: displayText(id, 128) ?? '', name: displayText(name, 128) ?? '', order, contentOrder };
}

function validateExamples(value: unknown): string[] {
  if (!Array.isArray(value) || !value.every((text) => typeof text === 'string')) throw new Error('连接器示例无效');
  return displayTexts(value);
}

/** Reads the window's copy of a scope's last directory. Never throws. */
export function readConnectorSnapshot(
  storage: { getItem(key: string): string | null },
  scope: string,
): ConnectorDirectory | undefined {
  // Covers the storage access as well as the parsing and the validation, since each of them may
  // throw.
  try {
    const snapshot = fieldsOf(parseJson(storage.getItem(CONNECTOR_SNAPSHOT_PREFIX + scope) ?? ''));
    // The scope is compared with the one inside the snapshot too, although it is already part of
    // the key.
    if (snapshot.version !== CONNECTOR_SNAPSHOT_VERSION || snapshot.scope !== scope) return undefined;
    return validateConnectorDirectory(snapshot.directory);
  } catch {
    return undefined;
  }
}
