/*
 * Loads the connector directory slice by slice and returns it with a hash that tells which user,
 * zone and source it belongs to. That scope is computed before and after the query, and a
 * difference discards the result. Slices go into one map by id, where repeated entries are merged,
 * and the list is sorted once the last slice is in. A first reply without a directory is passed
 * back as it is, while a later one throws.
 */
import { createHash } from 'node:crypto';
import type { Gallery } from '#core/skills';
import type { AuthStatus } from '#shared/account/account';
import type {
  ConnectorDirectoryEntry,
  ConnectorDirectoryResponse,
  ConnectorDirectoryResult,
} from '#shared/connectors/connectors';
import { CONNECTOR_OS_FILTER, CONNECTOR_PAGE_TYPE, PAGE_QUERY_PATH } from '#shared/skills/gallery';
import { refuse } from '../errors.ts';
import { parseConnectorDirectoryResponse, summarizeConnectorDirectoryResponse } from './reply.ts';

const SLICE_LIMIT = 100;
const MAX_SLICES = 50;

type Post = (body: object) => Promise<unknown>;

export interface DirectoryDeps {
  gallery: Gallery;
  authStatus(): AuthStatus;
  accessZone(): string;
  marketBaseUrl(): string | undefined;
  /** Replaces the gallery. */
  connectorDirectorySource?: { scopeKey: string; post: Post };
}

/** Differs for every origin of a directory, so that a cached one never serves another user or zone. */
export function connectorDirectoryScope(deps: DirectoryDeps): string {
  const status = deps.authStatus();
  if (status.phase !== 'authenticated') refuse('未登录，无法查询连接器目录');
  const { uid, unionId } = status.session.user;
  const origin = [uid || unionId || refuse('连接器目录缺少用户标识'), deps.accessZone(), deps.marketBaseUrl()];
  // Changing one of the constants discards every cached directory.
  const format = [CONNECTOR_PAGE_TYPE, 'directory-v4-signed-pack', process.platform, process.arch, 1, 2];
  // In a JSON array the parts can't run together, and an undefined market address still keeps its
  // place as `null`.
  const key = JSON.stringify([...origin, ...format, deps.connectorDirectorySource?.scopeKey ?? 'cloud']);
  return createHash('sha256').update(key).digest('hex');
}

export async function loadConnectorDirectory(
  deps: DirectoryDeps,
  onResponse?: (summary: object) => void,
): Promise<ConnectorDirectoryResponse> {
  const { gallery, connectorDirectorySource: source } = deps;
  const scope = connectorDirectoryScope(deps);
  const result = await queryConnectorDirectory(async (body) => {
    // A source's `post` returns a promise, so the gallery is asked only if there's no source.
    const reply = await (source?.post(body) ?? gallery.postGalleryJson(PAGE_QUERY_PATH, body, '连接器目录接口'));
    try {
      onResponse?.(summarizeConnectorDirectoryResponse(body, reply));
    } catch {
      // Diagnostics must not fail the query.
    }
    return reply;
  }, gallery.terminalInfo());
  if (connectorDirectoryScope(deps) !== scope) refuse('连接器目录查询期间用户或接入区域已改变');
  return { scope, result };
}

/** Reads every slice. It throws rather than return a part of the directory. */
export async function queryConnectorDirectory(post: Post, terminalInfo: object): Promise<ConnectorDirectoryResult> {
  const entries = new Map<string, ConnectorDirectoryEntry>();
  // Holds the cursors followed so far, so that a cycle such as 1, 2, 1 is caught and not just an
  // immediate repeat. They are compared as strings, which makes the number 1 and the text `1` the
  // same.
  const cursors = new Set<string>();
  let start: string | number | undefined;
  for (let slice = 0; slice < MAX_SLICES; slice++) {
    const reply = await post({
      type: 'PAGE_INFO',
      contentQueryParam: { pageType: CONNECTOR_PAGE_TYPE, customFilterItems: CONNECTOR_OS_FILTER },
      terminalInfo,
      pagination: { limit: SLICE_LIMIT, start },
    });
    const { result, next, total, pageCount } = parseConnectorDirectoryResponse(reply);
    if (result.kind !== 'success') return slice === 0 ? result : refuse('连接器后续分页没有返回完整目录');
    for (const entry of result.directory.entries) entries.set(entry.id, merge(entries.get(entry.id), entry));
    // A reply that has every page may still name a next one.
    const isWhole = slice === 0 && total !== undefined && (pageCount === total || (total === 0 && entries.size === 0));
    if (next === undefined || isWhole) {
      return { kind: 'success', directory: { entries: [...entries.values()].sort(byMarketOrder) } };
    }
    if (cursors.has(String(next))) refuse('连接器目录分页游标未前进');
    cursors.add(String(next));
    start = next;
  }
  // Reached if the 50th reply still names a next slice.
  return refuse('连接器目录分页超过安全上限，保留旧目录');
}

function merge(earlier: ConnectorDirectoryEntry | undefined, entry: ConnectorDirectoryEntry): ConnectorDirectoryEntry {
  if (!earlier) return entry;
  if (earlier.packUrl !== entry.packUrl) refuse(`连接器 ${entry.id} 的安装包配置冲突`);
  // A category is known only if both id and name match, so one id under two names is listed twice.
  const added = entry.categories.filter(
    ({ id, name }) => !earlier.categories.some((known) => known.id === id && known.name === name),
  );
  const categories = [...earlier.categories, ...added].sort((a, b) => a.order - b.order);
  // The entry that ranks first supplies the fields, and a tie keeps the earlier one. With `a`
  // known under order 2 and now found under order 1, the comparison gives -1 and the new entry
  // wins, with both categories.
  return { ...(byMarketOrder(entry, earlier) < 0 ? entry : earlier), categories };
}

function byMarketOrder(a: ConnectorDirectoryEntry, b: ConnectorDirectoryEntry): number {
  // The first category decides, which for merged entries is the one with the lowest order. If both
  // are 1, the difference is 0 and the entries' own orders count: 3 and 5 give -2. An entry
  // without categories ranks as order 0.
  return (a.categories[0]?.order ?? 0) - (b.categories[0]?.order ?? 0) || a.order - b.order;
}
