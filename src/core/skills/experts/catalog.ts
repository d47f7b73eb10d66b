/*
 * Loads the gallery's expert page and expert team page side by side and turns their items into one
 * list of entries. Each reply is narrowed to its first page, whose columns are walked in order,
 * and items without an id drop out on the way. The two lists are then joined, agents before teams,
 * and entries with the same id are merged. A separate step turns an entry into the summary that
 * the agent and the expert list work with.
 */
import { HttpStatusError } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, idOf, textOf } from '#shared/lib/fields';
import type { ExpertType } from '#shared/skills/experts';
import {
  ALL_COLUMN_NAME,
  COLUMN_QUERY_PATH,
  EXPERT_PAGE_TYPE,
  EXPERT_TEAM_PAGE_TYPE,
  PAGE_QUERY_PATH,
} from '#shared/skills/gallery';
import type { Gallery } from '../gallery/client.ts';
import { buildExpertColumnRequest, buildExpertPageRequest } from '../gallery/expert-pages.ts';
import {
  extractPackSignature,
  firstPage,
  httpUrl,
  inOrder,
  mapSlice,
  readZhList,
  readColumn,
} from '../gallery/pages.ts';

const LABEL = '专家目录接口';
/**
 * The order counts twice: a failed result finds its title here by index, and agents come before
 * teams when duplicates are merged.
 */
const PAGES = [
  { pageType: EXPERT_PAGE_TYPE, type: 'agent', title: '专家页' },
  { pageType: EXPERT_TEAM_PAGE_TYPE, type: 'team', title: '专家团页' },
] as const;

export interface ExpertCatalogEntry {
  id: string;
  type: ExpertType;
  displayName: string;
  subTitle: string;
  description: string;
  icon?: string;
  tags: string[];
  quickPrompts: string[];
  packUrl?: string;
  /**
   * The column's name, not an id. It is left out for a column called `ALL_COLUMN_NAME`.
   */
  categoryId?: string;
  signature?: string;
  signaturePubKey?: string;
}

export interface CatalogOptions {
  /** Called for each page that failed. */
  onWarn(text: string): void;
  /** Also reads the columns beyond the first items, which the page lists. */
  wholeColumns?: boolean;
}

/** Returns the entries of one page if the other fails. */
export async function queryExpertCatalog(
  gallery: Gallery,
  { onWarn, wholeColumns }: CatalogOptions,
): Promise<ExpertCatalogEntry[]> {
  // Settling both lets one page survive the other's failure. The column reads belong to the same
  // promise, so an error thrown from them costs that page its first items too.
  const results = await Promise.allSettled(
    PAGES.map(async ({ pageType, type }) => {
      const reply = await gallery.postGalleryJson(PAGE_QUERY_PATH, buildExpertPageRequest(gallery, pageType), LABEL);
      const entries = mapExpertCatalogPage(reply, type);
      return wholeColumns ? [...entries, ...(await queryColumns(gallery, firstPage(reply), pageType, type))] : entries;
    }),
  );
  const failures = results.flatMap((result, index) =>
    result.status === 'rejected' ? [{ error: result.reason as unknown, title: PAGES[index]!.title }] : [],
  );
  // A 401 or 403 from either page fails the whole call, even if the other page has arrived. This
  // comes before the warnings, so such a call warns of nothing.
  const rejection = failures.find(({ error }) => isAuthRejected(error));
  if (rejection) throw rejection.error;
  for (const { error, title } of failures) onWarn(`云端${title}拉取失败（降级为仅另一页）: ${errorMessage(error)}`);
  // Without this, an outage of both pages would look like an empty catalog.
  if (failures.length === PAGES.length) throw failures[0]!.error;
  return dedupeExpertEntries(results.flatMap((result) => (result.status === 'fulfilled' ? result.value : [])));
}

/**
 * Reads the columns one after another. The slices keep the raw items, which are mapped afterwards
 * with the column's name as their category.
 */
async function queryColumns(gallery: Gallery, page: Fields, pageType: string, type: ExpertType) {
  const entries: ExpertCatalogEntry[] = [];
  for (const column of inOrder(page.columns)) {
    const ids = { pageId: idOf(page.pageId) ?? '', columnId: idOf(column.columnId) ?? '' };
    const items = await readColumn(async (slice) => {
      const request = buildExpertColumnRequest(gallery, pageType, { ...ids, ...slice });
      return mapSlice(await gallery.postGalleryJson(COLUMN_QUERY_PATH, request, LABEL), slice.limit, (item) => item);
    });
    entries.push(...items.flatMap((item) => mapExpertContent(item, type, textOf(column.columnName)) ?? []));
  }
  return entries;
}

export function mapExpertCatalogPage(reply: unknown, type: ExpertType): ExpertCatalogEntry[] {
  return inOrder(firstPage(reply).columns).flatMap(({ columnName, contents }) =>
    inOrder(contents).flatMap((item) => mapExpertContent(item, type, textOf(columnName)) ?? []),
  );
}

/**
 * The package name is preferred as the id, then `contentId`. An item with just the name "both"
 * gets "both" as id and display name, an empty subtitle and description, and no `packUrl`.
 */
export function mapExpertContent(item: Fields, type: ExpertType, columnName?: string): ExpertCatalogEntry | undefined {
  const params = fieldsOf(item.contentExtendParam);
  const name = textOf(params.name);
  const id = name ?? textOf(item.contentId);
  if (!id) return undefined;
  const icon = httpUrl(params.icon);
  // A package is installed under its name, so an item without one can't be installed.
  const packUrl = name && (httpUrl(params.expertPackUrl) ?? httpUrl(params.expertTeamPackUrl));
  const { signature, pubKey } = extractPackSignature(item.extendInfo, 'expertSignature');
  return {
    id,
    type,
    displayName: textOf(item.title) ?? id,
    subTitle: textOf(item.subTitle) ?? '',
    description: textOf(params.functionDescription) ?? '',
    ...(icon && { icon }),
    tags: readZhList(params.tags),
    quickPrompts: readZhList(params.quickPrompts),
    ...(packUrl && { packUrl }),
    ...(columnName && columnName !== ALL_COLUMN_NAME && { categoryId: columnName }),
    ...(signature && { signature, signaturePubKey: pubKey }),
  };
}

/** Keeps the first entry of each id. It takes a later entry's category if it has none. */
export function dedupeExpertEntries(entries: ExpertCatalogEntry[]): ExpertCatalogEntry[] {
  // Replacing a value keeps its place in the map, so the order is that of first appearance. For
  // example, "both" as an agent without a category, followed by "both" as a team under "写作", gives
  // one agent entry with that category.
  const kept = new Map<string, ExpertCatalogEntry>();
  for (const entry of entries) {
    const first = kept.get(entry.id);
    if (!first) kept.set(entry.id, entry);
    else if (entry.categoryId && !first.categoryId) kept.set(entry.id, { ...first, categoryId: entry.categoryId });
  }
  return [...kept.values()];
}

function isAuthRejected(error: unknown): boolean {
  return error instanceof HttpStatusError && [401, 403].includes(error.status);
}

/** An expert as the repository describes it to the agent. */
export function toRepoSummary(entry: ExpertCatalogEntry): Fields {
  // The package's address and signature stay behind; the summary tells only whether there is a
  // package. `subTitle` travels as `metadata.profession`.
  const { id, displayName, description, tags, type, packUrl, subTitle, quickPrompts, categoryId, icon } = entry;
  return {
    id,
    name: displayName,
    description,
    tags,
    type,
    available: Boolean(packUrl),
    unavailable_reason: packUrl ? '' : '该专家暂未上架安装包',
    metadata: { profession: subTitle, quickPrompts, ...(categoryId && { categoryId }) },
    ...(icon && { avatar_url: icon }),
  };
}
