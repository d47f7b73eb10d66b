import { fieldsOf, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import type { ExpertRecord, ExpertType } from '#shared/skills/experts';
import type { ExpertColumn } from '#shared/skills/market';
import { type PageStorage, readStored } from '../page-storage.ts';

/** In the window's storage. */
export const PENDING_SUMMON_KEY = 'zarn.pending-summon';

/** The storage key of each persisted field. All are swapped on a user switch. */
export const EXPERT_KEYS = {
  experts: 'zarn.experts-snapshot',
  pageColumns: 'zarn.expert-columns',
  pendingTeams: 'zarn.pending-teams',
  summonedExperts: 'zarn.summoned-experts',
  recentExpertIds: 'zarn.recent-experts',
} as const;

export interface StoredExperts {
  /** Every expert and team that the core knows. */
  experts: ExpertRecord[];
  pageColumns: Record<ExpertType, ExpertColumn[]>;
  /** The team to load into each conversation with its next message. */
  pendingTeams: Record<string, ExpertRecord>;
  /** The experts that the user added, by id. */
  summonedExperts: Record<string, ExpertRecord>;
  /** The most recent first. */
  recentExpertIds: string[];
}

export interface PendingSummon {
  /** The expert of the next new conversation. */
  pendingExpert: ExpertRecord | null;
  pendingPrompt: string | null;
}

export function readStoredExperts(storage: PageStorage): StoredExperts {
  const read = (field: keyof StoredExperts) => readStored(storage, EXPERT_KEYS[field]);
  const columns = fieldsOf(read('pageColumns'));
  const listed: unknown[] = itemsOf(read('experts')).filter(({ displayName }) => typeof displayName === 'string');
  return {
    experts: listed.filter(isExpert),
    pageColumns: { agent: columnsOf(columns.agent), team: columnsOf(columns.team) },
    pendingTeams: expertsByKey(read('pendingTeams')),
    summonedExperts: expertsByKey(read('summonedExperts')),
    recentExpertIds: textsOf(read('recentExpertIds')),
  };
}

/** A summon that another user left in this window is ignored. */
export function readPendingSummon(windowStorage: PageStorage, uid: unknown): PendingSummon {
  const stored = fieldsOf(readStored(windowStorage, PENDING_SUMMON_KEY));
  const { expert, prompt } = stored.uid === uid ? stored : fieldsOf(undefined);
  return { pendingExpert: isExpert(expert) ? expert : null, pendingPrompt: textOf(prompt) ?? null };
}

function isExpert(value: unknown): value is ExpertRecord {
  return textOf(fieldsOf(value).id) !== undefined;
}

function expertsByKey(stored: unknown): Record<string, ExpertRecord> {
  const entries = Object.entries(fieldsOf(stored));
  return Object.fromEntries(entries.filter((entry): entry is [string, ExpertRecord] => isExpert(entry[1])));
}

function columnsOf(stored: unknown): ExpertColumn[] {
  return Array.isArray(stored) ? (stored as ExpertColumn[]) : [];
}
