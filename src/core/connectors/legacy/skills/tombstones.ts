import { join } from 'node:path';
import { StateFile } from '#core/base';
import { fieldsOf, isFields } from '#shared/lib/fields';

const CONNECTOR_SKILL_TOMBSTONES_VERSION = 1;
const CONNECTOR_SKILL_TOMBSTONES_MAX_ENTRIES = 500;

interface Tombstone {
  name: string;
  removedAt: number;
}

/** The connector skills that a user has deleted, newest first. */
export class ConnectorSkillTombstones {
  #entries: Tombstone[];
  readonly #max: number;

  constructor(entries: Tombstone[], max = CONNECTOR_SKILL_TOMBSTONES_MAX_ENTRIES) {
    this.#entries = entries.slice(0, max);
    this.#max = max;
  }

  /** Whatever is malformed is left out. */
  static parse(stored: unknown, max?: number): ConnectorSkillTombstones {
    const { entries } = fieldsOf(stored);
    return new ConnectorSkillTombstones(Array.isArray(entries) ? entries.filter(isTombstone) : [], max);
  }

  has(name: string): boolean {
    return this.#entries.some((entry) => entry.name === name);
  }

  add(entry: Tombstone): void {
    const name = entry.name.trim();
    if (!name) return;
    this.#entries = [{ ...entry, name }, ...this.#entries.filter((other) => other.name !== name)].slice(0, this.#max);
  }

  /** Returns how many it removed. */
  removeWhere(matches: (name: string) => boolean): number {
    const before = this.#entries.length;
    this.#entries = this.#entries.filter(({ name }) => !matches(name));
    return before - this.#entries.length;
  }

  toJSON(): { version: number; entries: Tombstone[] } {
    return { version: CONNECTOR_SKILL_TOMBSTONES_VERSION, entries: this.#entries };
  }
}

function isTombstone(value: unknown): value is Tombstone {
  const { name, removedAt } = fieldsOf(value);
  return typeof name === 'string' && typeof removedAt === 'number';
}

const FORMAT = {
  initial: () => new ConnectorSkillTombstones([]),
  parse: (json: unknown) => (isFields(json) ? ConnectorSkillTombstones.parse(json) : undefined),
  serialize: (tombstones: ConnectorSkillTombstones) => JSON.stringify(tombstones),
};

const open = (userRoot: string) => new StateFile(join(userRoot, 'connector-skill-tombstones.json'), FORMAT);

/** Rejects if the file can't be read, because the deleted skills would come back. */
export function loadSkillTombstones(userRoot: string): Promise<ConnectorSkillTombstones> {
  return open(userRoot).read();
}

/** `change` edits the tombstones, and returns how many it has added or removed. */
export async function changeSkillTombstones(
  userRoot: string,
  change: (tombstones: ConnectorSkillTombstones) => number,
): Promise<number> {
  let count = 0;
  await open(userRoot).change((stored) => {
    const changed = ConnectorSkillTombstones.parse(stored.toJSON());
    count = change(changed);
    return count > 0 ? changed : stored;
  });
  return count;
}
