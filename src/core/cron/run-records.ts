import { join } from 'node:path';
import type { CronRun } from '#shared/cron/cron';
import { DAY_MS } from '#shared/cron/cron-expression';
import { isFields, textOf } from '#shared/lib/fields';
import { KeyedFile } from './keyed-file.ts';

/** Longer than the gateway keeps a run. */
const RETENTION_MS = 400 * DAY_MS;
const MAX_ENTRIES = 5000;
const MAX_RUNS_PER_SESSION = 100;

/** Run data that the gateway's run list doesn't include. */
export interface CronRunEnrichment {
  sessionId?: string;
  consumedPoints?: number;
  updatedAt: number;
}

/** The prompt and answer of one run. */
export interface CronRunTranscript {
  runId: string;
  taskId?: string;
  userPrompt: string;
  assistantText?: string;
  startedAt: number;
  finishedAt?: number;
  /** If set, `assistantText` holds the error message. */
  failed?: true;
}

/** Keyed by run id. */
export class CronRunEnrichmentStore {
  readonly #file: KeyedFile<CronRunEnrichment>;

  constructor(folder: string) {
    this.#file = new KeyedFile(join(folder, 'cron-run-enrichment.json'), {
      member: 'runs',
      parse: parseEnrichment,
      prune: newestEnrichments,
    });
  }

  patch(runId: string, patch: Omit<CronRunEnrichment, 'updatedAt'>): Promise<void> {
    const known = Object.entries(patch).filter(([, value]) => value !== undefined && value !== '');
    return this.#file.change((runs) => {
      const before = runs.get(runId);
      if (known.every(([field, value]) => before?.[field as keyof CronRunEnrichment] === value)) return;
      runs.set(runId, { ...before, ...Object.fromEntries(known), updatedAt: Date.now() });
    });
  }

  async enrich(runs: readonly CronRun[]): Promise<CronRun[]> {
    const entries = await this.#file.all();
    return runs.map((run) => {
      const { updatedAt: _, ...known } = entries.get(run.id) ?? { updatedAt: 0 };
      return { ...run, ...known };
    });
  }

  forgetSessions(sessionIds: ReadonlySet<string>): Promise<void> {
    return this.#file.change((runs) => {
      for (const [runId, { sessionId }] of runs) if (sessionId && sessionIds.has(sessionId)) runs.delete(runId);
    });
  }
}

/** Keyed by conversation id; runs are sorted oldest first. */
export class CronSessionTranscriptStore {
  readonly #file: KeyedFile<{ runs: CronRunTranscript[] }>;

  constructor(folder: string) {
    this.#file = new KeyedFile(join(folder, 'cron-transcripts.json'), { parse: parseTranscripts });
  }

  async list(sessionId: string): Promise<CronRunTranscript[]> {
    return (await this.#file.get(sessionId))?.runs ?? [];
  }

  /** Maps run ids to their conversations. The first conversation that has a run wins. */
  async runSessionIdMap(): Promise<Map<string, string>> {
    const sessions = [...(await this.#file.all())].reverse();
    return new Map(sessions.flatMap(([sessionId, { runs }]) => runs.map(({ runId }) => [runId, sessionId] as const)));
  }

  /** Omitted or empty fields keep their stored values. */
  upsert(sessionId: string, run: CronRunTranscript): Promise<void> {
    return this.#file.change((sessions) => {
      const runs = sessions.get(sessionId)?.runs ?? [];
      const before = runs.find(({ runId }) => runId === run.runId);
      const given = Object.fromEntries(Object.entries(run).filter(([, value]) => value));
      const merged = [...runs.filter((each) => each !== before), { ...before, ...given } as CronRunTranscript];
      merged.sort((a, b) => a.startedAt - b.startedAt);
      sessions.set(sessionId, { runs: merged.slice(-MAX_RUNS_PER_SESSION) });
    });
  }

  delete(sessionIds: Iterable<string>): Promise<void> {
    return this.#file.change((sessions) => {
      for (const id of sessionIds) sessions.delete(id);
    });
  }
}

function parseEnrichment(stored: unknown): CronRunEnrichment | undefined {
  if (!isFields(stored)) return undefined;
  const sessionId = textOf(stored.sessionId);
  const consumedPoints = pointsOf(stored.consumedPoints);
  if (!sessionId && consumedPoints === undefined) return undefined;
  return {
    ...(sessionId && { sessionId }),
    ...(consumedPoints !== undefined && { consumedPoints }),
    updatedAt: timeOf(stored.updatedAt) ?? 0,
  };
}

function newestEnrichments(runs: [string, CronRunEnrichment][]): [string, CronRunEnrichment][] {
  const floor = Date.now() - RETENTION_MS;
  return runs
    .filter(([, { updatedAt }]) => updatedAt === 0 || updatedAt >= floor)
    .sort(([, a], [, b]) => b.updatedAt - a.updatedAt)
    .slice(0, MAX_ENTRIES);
}

/** Also accepts the legacy format, which stored a single run instead of a list. */
function parseTranscripts(stored: unknown): { runs: CronRunTranscript[] } | undefined {
  if (!isFields(stored)) return undefined;
  const runs = (Array.isArray(stored.runs) ? stored.runs : [stored]).flatMap((run) => parseTranscript(run) ?? []);
  return runs.length > 0 ? { runs: runs.sort((a, b) => a.startedAt - b.startedAt) } : undefined;
}

function parseTranscript(stored: unknown): CronRunTranscript | undefined {
  if (!isFields(stored)) return undefined;
  const [runId, userPrompt] = [textOf(stored.runId), textOf(stored.userPrompt)];
  const startedAt = timeOf(stored.startedAt);
  if (!runId || !userPrompt || !startedAt) return undefined;
  const [taskId, assistantText] = [textOf(stored.taskId), textOf(stored.assistantText)];
  const finishedAt = timeOf(stored.finishedAt);
  return {
    runId,
    userPrompt,
    startedAt,
    ...(taskId && { taskId }),
    ...(assistantText && { assistantText }),
    ...(finishedAt && { finishedAt }),
    ...(stored.failed === true && { failed: true }),
  };
}

export function pointsOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
}

function timeOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : undefined;
}
