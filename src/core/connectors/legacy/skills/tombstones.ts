import { join } from 'node:path';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { atomicJson } from '../../store/durable.ts';
import { readOrEmpty } from '../files.ts';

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
  static parse(text: string, max?: number): ConnectorSkillTombstones {
    const { entries } = fieldsOf(parseJson(text));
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

const fileIn = (userRoot: string) => join(userRoot, 'connector-skill-tombstones.json');

export function loadSkillTombstones(userRoot: string): ConnectorSkillTombstones {
  return ConnectorSkillTombstones.parse(readOrEmpty(fileIn(userRoot)));
}

export function saveSkillTombstones(userRoot: string, tombstones: ConnectorSkillTombstones): void {
  atomicJson(fileIn(userRoot), tombstones);
}
