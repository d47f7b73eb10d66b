/*
 * Joins the installed experts with the summaries that a repository offers, and fetches those
 * summaries when the repository is an external one. Rows are matched by id, blank local values are
 * filled from the offered row, and the result is mapped to the records that the user interface
 * receives.
 */
import { HttpStatusError, type NetworkRoutes, httpRequest } from '#core/base';
import { mapExpertRow } from '#core/frameworks';
import { type Fields, fieldsOf, idOf, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { ExpertRecord } from '#shared/skills/experts';

/** An installed package wins over its catalog entry, which fills the gaps: a package need not describe its expert. */
export function mergeExperts(installed: Fields[], summaries: Fields[]): ExpertRecord[] {
  // The offered rows set the order. An installed expert replaces its row in place, and one that
  // isn't offered goes to the end.
  const rows = new Map(summaries.map((row) => [idOf(row.id), { ...row, source: 'repo' } as Fields]));
  for (const local of installed) rows.set(idOf(local.id), fillGaps(local, rows.get(idOf(local.id))));
  return [...rows.values()].map(mapExpertRow).filter(({ id }) => id);
}

function fillGaps(local: Fields, offered: Fields = {}): Fields {
  // Metadata is merged separately, since spreading the local row would replace the offered
  // metadata as a whole. A package with its own avatar also drops the offered `avatar_url`.
  const own = withoutBlanks(fieldsOf(local.metadata));
  return {
    ...offered,
    ...withoutBlanks(local),
    metadata: { ...fieldsOf(offered.metadata), ...own },
    avatar_url: own.avatar ? undefined : offered.avatar_url,
    available: true,
    unavailable_reason: undefined,
  };
}

function withoutBlanks(row: Fields): Fields {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => !isBlank(value)));
}

/**
 * Zero and false count as values. A string of spaces and an empty list don't, so they can't hide
 * what the catalog says.
 */
function isBlank(value: unknown): boolean {
  if (typeof value === 'string') return !value.trim();
  return value === undefined || value === null || (Array.isArray(value) && value.length === 0);
}

/** Lists the experts of a repository that the user chose in place of the built-in one. */
export async function queryExternalRepo(url: string, routes: NetworkRoutes): Promise<Fields[]> {
  const { status, text } = await routes.requestWithProxyFallback(url, (agent) =>
    httpRequest(`${url}/experts`, { agent, timeoutText: '专家仓库请求超时' }),
  );
  const { experts } = fieldsOf(parseJson(text));
  // A reply with status 200 but no list of experts is a failure too, whereas an empty list is a
  // valid answer.
  if (status !== 200 || !Array.isArray(experts)) throw new HttpStatusError('专家仓库不可用，请稍后重试', status);
  return itemsOf(experts);
}
