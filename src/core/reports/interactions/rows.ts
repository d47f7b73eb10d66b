/*
 * Turns untyped interaction records into typed rows, member by member, so that one with the wrong
 * type comes out as undefined and the rest is still read. The lenient reader does the conversion,
 * and the strict parser adds the demand for an identity on top of it. Deleted rows share nothing
 * with them but the id lookup.
 */
import { defined, type Fields, idOf, isFields, itemsOf, numberOf, numericOf, stringOf } from '#shared/lib/fields';
import type { DeletedInteraction, SyncInteractionRow } from '../topics/types.ts';

/** Reads milliseconds, given as a number or as text, or a written date. */
export function timeOf(value: unknown): number | undefined {
  // Numeric text is tried first: '5' stays 5 and does not reach Date.parse, which may take a bare
  // number for a date.
  return numericOf(value) ?? (typeof value === 'string' ? numericOf(Date.parse(value)) : undefined);
}

export function parseConsumedPoints(value: unknown): number | undefined {
  const points = numericOf(value);
  // Zero is a valid amount and is kept, while a negative one is treated like an unreadable one.
  return points !== undefined && points >= 0 ? points : undefined;
}

const recordOf = (value: unknown) => (isFields(value) ? value : undefined);
const listOf = (value: unknown) => (Array.isArray(value) ? (value as unknown[]) : undefined);
const syncIdOf = (row: Fields) => idOf(row.sync_interaction_id) ?? idOf(row.interaction_id);

/** Reads the members of an interaction without requiring any of them. */
export function readInteractionFields(row: Fields): SyncInteractionRow {
  const query = recordOf(row.query);
  const response = recordOf(row.response);
  // Unlike seq, where '3' becomes 3, a status given as text is left out.
  return defined({
    sync_interaction_id: syncIdOf(row),
    seq: numericOf(row.seq),
    status: numberOf(row.status),
    created_at: timeOf(row.created_at) ?? timeOf(row.createdAt),
    finish_time: timeOf(row.finish_time) ?? timeOf(row.finishTime),
    consumedPoints: parseConsumedPoints(row.consumedPoints),
    query: query && defined({ content: stringOf(query.content), metadata: recordOf(query.metadata) }),
    response:
      response &&
      defined({
        content: stringOf(response.content),
        tool_calls: listOf(response.tool_calls),
        metadata: recordOf(response.metadata),
        directives: listOf(response.directives),
      }),
  });
}

/** Returns undefined for a row that has neither an id nor a sequence number. */
export function parseInteractionRow(value: unknown): SyncInteractionRow | undefined {
  if (!isFields(value)) return undefined;
  const row = readInteractionFields(value);
  // Comparing with undefined lets a row with seq 0 through.
  return row.sync_interaction_id !== undefined || row.seq !== undefined ? row : undefined;
}

export function parseDeletedInteractions(value: unknown): DeletedInteraction[] {
  return itemsOf(value).flatMap((row) => {
    const id = syncIdOf(row);
    return id ? [defined({ sync_interaction_id: id, deleted_at: row.deleted_at })] : [];
  });
}
