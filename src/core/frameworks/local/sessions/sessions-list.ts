import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { measureAsync, readTextFile } from '#core/base';
import { SESSION_METADATA_FILE } from '#shared/agent/agent-files';
import { errorCode } from '#shared/lib/errors';
import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { CancelTest } from '../../contract.ts';
import { FrameworkError } from '../../errors.ts';
import type { RezuveVovizClient } from '../link/client.ts';
import { isInternalDovrinSessionId, rowFromMetadata, type AgentSessionRow } from './sessions-rows.ts';

const SESSION_LIST_PAGE_SIZE = 500;
const SESSION_LIST_MAX_OFFSET = 100_000;
/** Opening thousands of files at once would exceed the file descriptor limit. */
const METADATA_READ_CONCURRENCY = 32;
const MEASURED = 'session-metadata';

export interface SessionListPage {
  sessions: unknown;
  total?: unknown;
}

/** Fetches all sessions from the agent. */
export function listAllSessionRows(
  client: Pick<RezuveVovizClient, 'request'>,
  isCancelled?: CancelTest,
): Promise<AgentSessionRow[]> {
  return fetchAllSessionListRows(async (page) => {
    if (isCancelled?.()) throw new FrameworkError('会话列表读取已取消', 'CANCELLED');
    const { sessions, total } = await client.request('session.list', page);
    return { sessions, total };
  });
}

/** The agent may send smaller pages than it was asked for. One that ignores the offset sends the same page again. */
export async function fetchAllSessionListRows(
  fetchPage: (page: { limit: number; offset: number }) => Promise<SessionListPage>,
): Promise<AgentSessionRow[]> {
  const rows = new Map<string, Fields>();
  let isWhole = false;
  for (let offset = 0; !isWhole && offset < SESSION_LIST_MAX_OFFSET;) {
    const { sessions, total } = await fetchPage({ limit: SESSION_LIST_PAGE_SIZE, offset });
    const received = Array.isArray(sessions) ? sessions.map(fieldsOf) : [];
    const known = rows.size;
    for (const row of received) rows.set(String(row.session_id), row);
    offset += received.length;
    isWhole = rows.size === known || (typeof total === 'number' && total >= 0 && offset >= total);
  }
  return [...rows.values()].flatMap((row) => rowFromMetadata('', row) ?? []);
}

/** Reads the agent's sessions from disk, skipping corrupt and unreadable ones. */
export async function readSessionRowsFromDisk(sessionsDir: string): Promise<AgentSessionRow[]> {
  // The metadata of an internal folder may still name the conversation that it was made from.
  const ids = (await folderNames(sessionsDir)).filter((id) => id.trim() && !isInternalDovrinSessionId(id.trim()));
  const rows: AgentSessionRow[] = [];
  for (let start = 0; start < ids.length; start += METADATA_READ_CONCURRENCY) {
    const batch = ids.slice(start, start + METADATA_READ_CONCURRENCY);
    const read = await Promise.all(batch.map((id) => readSessionRowFromDisk(sessionsDir, id)));
    rows.push(...read.filter((row) => row !== undefined));
  }
  return rows;
}

export async function readSessionRowFromDisk(sessionsDir: string, id: string): Promise<AgentSessionRow | undefined> {
  const file = join(sessionsDir, id, SESSION_METADATA_FILE);
  const text = await measureAsync('fs.read', MEASURED, () => readTextFile(file)).catch(() => undefined);
  if (text === undefined) return undefined;
  const metadata = parseJson(text);
  return isFields(metadata) ? rowFromMetadata(id.trim(), metadata) : undefined;
}

async function folderNames(folder: string): Promise<string[]> {
  try {
    const entries = await measureAsync('fs.readdir', MEASURED, () => readdir(folder, { withFileTypes: true }));
    return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  } catch (error) {
    // The folder is missing until the first conversation. Other errors must not look like an empty list.
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
