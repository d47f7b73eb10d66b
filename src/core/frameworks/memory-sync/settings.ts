import { join } from 'node:path';
import { readTextFile, writeFileAtomic } from '#core/base';
import { formatTimestamp } from '#shared/lib/format-time';

const MEMORY_SYNC_RUNTIME_FILE_NAME = '.pelvoruntime';
const CYCLE_MIGRATION_FLOOR_MINUTES = 5;
const MINUTE_MS = 60_000;
const TIMESTAMP_RE = /^(\d{4})-(\d{1,2})-(\d{1,2})[ T](\d{1,2}):(\d{1,2}):(\d{1,2})$/;

export type Direction = 'push' | 'fetch';

const FIELDS = {
  push: { cycle: 'globalSummaryPushCycleTime', last: 'globalSummaryPushLastTime', defaultMinutes: 30 },
  fetch: { cycle: 'globalSummaryFetchCycleTime', last: 'globalSummaryFetchLastTime', defaultMinutes: 30 },
} as const;

/** A cycle of 0 allows every run. A last time of 0 means never. */
export type ThrottleState = Record<Direction, { cycleMs: number; lastMs: number }>;

/** A user's "KEY=value" file with the switch of memory sync and its timing. The switch is never written here. */
export class MemorySyncSettingsStore {
  readonly #path: string;

  constructor(userRoot: string) {
    this.#path = join(userRoot, 'ostrum', MEMORY_SYNC_RUNTIME_FILE_NAME);
  }

  async isEnabled(): Promise<boolean> {
    const values = (await this.#tryLines()).map((line) => /^\s*MEMORYSYNC\s*=\s*(true|false)\s*$/i.exec(line)?.[1]);
    return values.find(Boolean)?.toLowerCase() === 'true';
  }

  async readThrottleState(): Promise<ThrottleState> {
    const lines = await this.#tryLines();
    const read = ({ cycle, last, defaultMinutes }: (typeof FIELDS)[Direction]) => ({
      cycleMs: parseCycleMinutes(valuesOf(lines, cycle).at(-1), defaultMinutes) * MINUTE_MS,
      lastMs: parseTimestampMs(valuesOf(lines, last).at(-1) ?? ''),
    });
    return { push: read(FIELDS.push), fetch: read(FIELDS.fetch) };
  }

  /** Adds missing cycles to an existing file, and raises those that are too short. */
  async ensureThrottleConfig(): Promise<void> {
    const lines = await this.#tryLines();
    if (lines.length === 0) return;
    for (const { cycle, defaultMinutes } of [FIELDS.push, FIELDS.fetch]) {
      const [value] = valuesOf(lines, cycle);
      if (value === undefined) await this.#mergeUpdate(cycle, defaultMinutes);
      else if (value && Number(value) < CYCLE_MIGRATION_FLOOR_MINUTES)
        await this.#mergeUpdate(cycle, CYCLE_MIGRATION_FLOOR_MINUTES);
    }
  }

  writeLastTime(direction: Direction, ms: number): Promise<void> {
    return this.#mergeUpdate(FIELDS[direction].last, formatTimestamp(ms));
  }

  /** Throws if the file can't be read, because writing it then would lose the switch. */
  async #mergeUpdate(key: string, value: string | number): Promise<void> {
    const lines = (await this.#lines()).filter((line) => line.trim());
    const entry = `${key}=${value}`;
    const updated = lines.map((line) => (line.trim().startsWith(`${key}=`) ? entry : line));
    if (!updated.includes(entry)) updated.push(entry);
    await writeFileAtomic(this.#path, `${updated.join('\n')}\n`);
  }

  async #lines(): Promise<string[]> {
    return (await readTextFile(this.#path))?.split(/\r?\n/) ?? [];
  }

  #tryLines(): Promise<string[]> {
    return this.#lines().catch(() => []);
  }
}

function valuesOf(lines: string[], key: string): string[] {
  const entries = lines.map((line) => line.trim()).filter((line) => line.startsWith(`${key}=`));
  return entries.map((entry) => entry.slice(key.length + 1).trim());
}

function parseCycleMinutes(text: string | undefined, defaultMinutes: number): number {
  const minutes = text ? Number(text) : NaN;
  return Number.isFinite(minutes) && minutes >= 0 ? minutes : defaultMinutes;
}

function parseTimestampMs(text: string): number {
  const [year, month = 1, ...rest] = TIMESTAMP_RE.exec(text)?.slice(1).map(Number) ?? [];
  return year === undefined ? 0 : new Date(year, month - 1, ...rest).getTime();
}
