/*
 * Turns the result of a request into its alternate form. `rewordResult` looks up the method in a
 * table and runs that entry on the result's fields; a result whose method has no entry is returned
 * as it is. The list entries rename or convert a few fields of each row and spread the rest, so a
 * field that the code doesn't name passes through unchanged.
 */
import { ZarnError } from '#shared/lib/errors';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';

/** Smaller than any page that the app asks for. */
const SESSION_PAGE = 5;

/** The other forms of the results of plain requests: other names, smaller pages, and nothing that may be missing. */
const REWORD: Record<string, (result: Fields) => object> = {
  // Throwing here discards a result that already exists, so the caller sees an unknown method
  // instead.
  initialize() {
    throw new ZarnError('unknown method initialize', 'METHOD_NOT_FOUND');
  },
  'chat.interrupt': ({ success, error }) => (success === false ? { success, error } : {}),
  'session.list': ({ sessions }) => ({
    sessions: itemsOf(sessions)
      .slice(0, SESSION_PAGE)
      .map(({ title, created_at, updated_at, ...row }) => ({
        ...row,
        label: title,
        created_at: isoTime(created_at),
        updated_at: isoTime(updated_at),
      })),
  }),
  'session.delete': () => ({}),
  'session.rename': () => ({}),
  'skills.list': ({ skills }) => ({ skills: itemsOf(skills).map(rewordSkill) }),
  'skills.install': ({ success, error: message }) => ({ ok: success, message }),
  'team.status.get': ({ members, ...team }) => ({
    ...team,
    members: itemsOf(members).map(({ status, ...member }) => ({ ...member, execution_status: status })),
  }),
  'team.history.get': ({ records, ...page }) => ({ ...page, records: itemsOf(records).map(rewordTeamRecord) }),
};

/**
 * `Object.hasOwn` keeps an inherited name such as `toString` from being taken for an entry. An
 * entry may throw, so callers must be ready for that.
 */
export function rewordResult(method: string, result: object): object {
  return Object.hasOwn(REWORD, method) ? REWORD[method]!(fieldsOf(result)) : result;
}

/**
 * Takes seconds, while `Date` takes milliseconds: 1.5 becomes 1970-01-01T00:00:01.500Z. A value
 * that isn't a number makes `toISOString` throw a RangeError.
 */
function isoTime(seconds: unknown): string {
  return new Date(Number(seconds) * 1000).toISOString();
}

/**
 * `enabled` appears only when it is false, because spreading the `false` of the unmet condition
 * adds no field.
 */
function rewordSkill({ name, missing_requirements: missing, enabled, ...row }: Fields): object {
  return { ...row, title: name, missing, ...(enabled === false && { enabled }) };
}

function rewordTeamRecord({ event, ...record }: Fields): object {
  const { new_status, from_member, to_member, content, member_id, ...rest } = fieldsOf(event);
  const reworded = {
    status: new_status,
    sender: from_member,
    target: to_member,
    text: content,
    member_name: member_id,
  };
  // Empty and undefined values are dropped, so an event without `content` has no `text` key at
  // all.
  return {
    ...record,
    event: { ...rest, ...Object.fromEntries(Object.entries(reworded).filter(([, value]) => value)) },
  };
}
