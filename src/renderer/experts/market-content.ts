import type { ExpertRecord, ExpertType } from '#shared/skills/experts';
import type { ExpertColumn, ExpertPageItem } from '#shared/skills/market';
import { dedupeMarketItems } from '../store/gallery-columns.ts';

export const SORT_OPTIONS = [
  { value: 'default', label: '综合' },
  { value: 'newest', label: '最新' },
  { value: 'hottest', label: '最热' },
] as const;

export type ExpertSort = (typeof SORT_OPTIONS)[number]['value'];

/** Joins an item of the gallery with the core's record of the same id, if there is one. */
export function marketContentToExpert(item: ExpertPageItem, type: ExpertType, local?: ExpertRecord): ExpertRecord {
  const available = local?.available ?? Boolean(item.expertPackUrl?.trim() || item.expertTeamPackUrl?.trim());
  const avatar = item.avatar?.trim() || local?.avatar;
  const categoryId = item.columnName.trim();
  return {
    id: item.id,
    type: local?.type ?? type,
    displayName: item.title.trim() || item.id,
    profession: (item.subTitle ?? local?.profession ?? '').trim(),
    description: item.description.trim() || (local?.description ?? ''),
    ...(avatar && { avatar }),
    ...(categoryId && { categoryId }),
    tags: item.tags.length > 0 ? item.tags : (local?.tags ?? []),
    quickPrompts: item.quickPrompts.length > 0 ? item.quickPrompts : (local?.quickPrompts ?? []),
    available,
    ...(!available && { unavailableReason: local?.unavailableReason?.trim() || '该专家暂未上架安装包，请稍后重试' }),
    source: local?.source ?? 'repo',
    ...(local?.members?.length && { members: local.members }),
  };
}

/**
 * The gallery gives no dates or counts, only each column's order. So "newest" takes what was added to the columns
 * last, and "hottest" their leading items first.
 */
export function sortedItems(columns: readonly ExpertColumn[], sort: ExpertSort): ExpertPageItem[] {
  const ranked = columns.flatMap(({ contents }) =>
    contents.map((item, index) => ({
      item,
      rank: { default: 0, hottest: index, newest: contents.length - index }[sort],
    })),
  );
  return dedupeMarketItems(ranked.toSorted((a, b) => a.rank - b.rank).map(({ item }) => item));
}

export function matchesQuery({ displayName, profession, description, tags }: ExpertRecord, query: string): boolean {
  return [displayName, profession, description, ...tags].join('\n').toLowerCase().includes(query.trim().toLowerCase());
}
