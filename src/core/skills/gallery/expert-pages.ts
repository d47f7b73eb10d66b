/*
 * Queries expert catalogs, whose page type the caller chooses, and maps their replies. A query
 * builds its request, posts it under a label that begins the error messages, and hands the reply
 * to the shared page or slice mapper, which calls the item mapper here. Optional fields are left
 * out of a result rather than set to undefined.
 */
import { anyStringOf, type Fields, fieldsOf, firstText, itemsOf, textOf } from '#shared/lib/fields';
import { COLUMN_QUERY_PATH, COLUMN_SORT_TYPE, EXPERT_OS_FILTER, PAGE_QUERY_PATH } from '#shared/skills/gallery';
import type {
  ExpertColumnPage,
  ExpertMemberInfo,
  ExpertPage,
  ExpertPageItem,
  MarketColumnQuery,
} from '#shared/skills/market';
import type { Gallery } from './client.ts';
import { extractPackSignature, httpUrl, mapPage, mapSlice, pagination, readZhList } from './pages.ts';

const LABEL = '专家页接口';

/**
 * The filters go inside `contentQueryParam`, whereas the chips catalog takes them at the top
 * level.
 */
export function buildExpertPageRequest(gallery: Gallery, pageType: string): object {
  return {
    type: 'PAGE_INFO',
    contentQueryParam: { pageType, customFilterItems: EXPERT_OS_FILTER },
    terminalInfo: gallery.terminalInfo(),
  };
}

/**
 * The return type is inferred on purpose of use: `queryColumnByType` reads the clamped
 * `paginationReq.limit` back from the request to judge whether the slice is full.
 */
export function buildExpertColumnRequest(gallery: Gallery, pageType: string, query: MarketColumnQuery) {
  return {
    columnId: query.columnId,
    pageId: query.pageId,
    pageType,
    sortType: COLUMN_SORT_TYPE,
    contentQueryParam: { customFilterItems: EXPERT_OS_FILTER },
    terminalInfo: gallery.terminalInfo(),
    paginationReq: pagination(query),
  };
}

export async function queryExpertPage(gallery: Gallery, pageType: string): Promise<ExpertPage> {
  return mapExpertPage(
    await gallery.postGalleryJson(PAGE_QUERY_PATH, buildExpertPageRequest(gallery, pageType), LABEL),
  );
}

export async function queryColumnByType(
  gallery: Gallery,
  pageType: string,
  query: MarketColumnQuery,
): Promise<ExpertColumnPage> {
  const request = buildExpertColumnRequest(gallery, pageType, query);
  const reply = await gallery.postGalleryJson(COLUMN_QUERY_PATH, request, LABEL);
  return mapSlice(reply, request.paginationReq.limit, mapExpertContent);
}

export function mapExpertPage(reply: unknown): ExpertPage {
  return mapPage(reply, mapExpertContent, '专家页数据为空（请检查登录态/网络）');
}

/**
 * The name serves as id before `contentId` does, and a blank one counts as missing: name `' '`
 * with contentId `'c'` gives id `'c'`. A title that is a string wins even when it is empty, so the
 * name replaces it only if there is none. `hasSignature` says just that a signature and its key
 * are both present.
 */
export function mapExpertContent(item: Fields, columnName: string): ExpertPageItem {
  const params = fieldsOf(item.contentExtendParam);
  const name = textOf(params.name);
  const contentId = anyStringOf(item.contentId) ?? '';
  const subTitle = firstText(item.subTitle);
  const avatar = httpUrl(params.icon);
  const expertPackUrl = textOf(params.expertPackUrl);
  const expertTeamPackUrl = textOf(params.expertTeamPackUrl);
  const memberInfos = mapMemberInfos(params.memberInfos);
  return {
    id: name ?? contentId,
    contentId,
    title: typeof item.title === 'string' ? item.title.trim() : (name ?? ''),
    ...(subTitle && { subTitle }),
    description: textOf(params.functionDescription) ?? textOf(subTitle) ?? '',
    ...(avatar && { avatar }),
    tags: readZhList(params.tags),
    quickPrompts: readZhList(params.quickPrompts),
    ...(expertPackUrl && { expertPackUrl }),
    ...(expertTeamPackUrl && { expertTeamPackUrl }),
    ...(memberInfos.length > 0 && { memberInfos }),
    ...(extractPackSignature(item.extendInfo, 'expertSignature').signature && { hasSignature: true }),
    columnName,
  };
}

/**
 * A member needs a name, a description or an avatar to be kept; a type alone isn't enough.
 */
export function mapMemberInfos(value: unknown): ExpertMemberInfo[] {
  return itemsOf(value).flatMap((member) => {
    const name = textOf(member.name) ?? '';
    const description = textOf(member.description) ?? '';
    // The choice goes by type, not content: an empty `avatar` string still keeps `icon` from being
    // used.
    const avatar = httpUrl(typeof member.avatar === 'string' ? member.avatar : member.icon);
    const type = textOf(member.type);
    return name || description || avatar
      ? [{ name, description, ...(avatar && { avatar }), ...(type && { type }) }]
      : [];
  });
}
