/*
 * Queries the skill catalog, as a page or as a slice of one column, and maps each item to a market
 * skill. Both replies pass through the shared mappers of `pages.ts` into the same item mapper,
 * which looks for a value in several places in a fixed order. Examples and images may be JSON text
 * within a field, so their helpers parse and descend further.
 */
import { anyStringOf, type Fields, fieldsOf, firstText, itemsOf, textOf } from '#shared/lib/fields';
import { parseJson, withinDepth } from '#shared/lib/json';
import { COLUMN_QUERY_PATH, PAGE_QUERY_PATH, PAGE_TYPE, ZARN_TYPE_FILTER } from '#shared/skills/gallery';
import type {
  MarketColumnPage,
  MarketColumnQuery,
  MarketExample,
  MarketFilterItem,
  MarketPage,
  MarketSkill,
} from '#shared/skills/market';
import type { Gallery } from './client.ts';
import { extractPackSignature, mapPage, mapSlice, pagination, toEntryList } from './pages.ts';

const WEB_ADDRESS = /^https?:\/\//i;

/**
 * Extra filters are added to the fixed ones in a new array, which leaves the shared constant
 * unchanged.
 */
export async function queryMarketPage(gallery: Gallery, extraFilters: MarketFilterItem[] = []): Promise<MarketPage> {
  const reply = await gallery.postGalleryJson(PAGE_QUERY_PATH, {
    type: 'PAGE_INFO',
    contentQueryParam: { pageType: PAGE_TYPE, customFilterItems: [...ZARN_TYPE_FILTER, ...extraFilters] },
    terminalInfo: gallery.terminalInfo(),
  });
  return mapMarketPage(reply);
}

export async function queryMarketColumn(
  gallery: Gallery,
  query: MarketColumnQuery,
  extraFilters: MarketFilterItem[] = [],
): Promise<MarketColumnPage> {
  const paginationReq = pagination(query);
  const reply = await gallery.postGalleryJson(COLUMN_QUERY_PATH, {
    columnId: query.columnId,
    pageId: query.pageId,
    pageType: PAGE_TYPE,
    sortType: 'DOWNLOAD',
    contentQueryParam: { customFilterItems: [...ZARN_TYPE_FILTER, ...extraFilters] },
    terminalInfo: gallery.terminalInfo(),
    paginationReq,
  });
  return mapSlice(reply, paginationReq.limit, mapMarketContent);
}

export function mapMarketPage(reply: unknown): MarketPage {
  return mapPage(reply, mapMarketContent, '技能市场页面数据为空（请检查 agentId/网络）');
}

/**
 * `id` prefers the content's id and `slug` the skill's, each falling back to the other: `'c'` and
 * `'s'` give id `'c'` and slug `'s'`, while `'s'` alone serves as both.
 */
export function mapMarketContent(item: Fields, columnName: string): MarketSkill {
  const params = fieldsOf(item.contentExtendParam);
  const contentId = anyStringOf(item.contentId);
  const skillId = anyStringOf(params.skillId);
  const description = anyStringOf(item.subTitle) ?? anyStringOf(params.skillDesc) ?? '';
  const icon = firstText(params.skillIcon);
  // `??` decides before any text is read, so an empty `developerName` still keeps the first
  // source's name from being used.
  const author = firstText(params.developerName ?? itemsOf(params.skillSource)[0]?.name);
  const packUrl = firstText(params.packUrl);
  // A numeric count of 0 is falsy and is left out of the result.
  const installCount = params.installCount ? anyStringOf(params.installCount) : undefined;
  const introduction = textOf(params.skillDesc);
  const sources = itemsOf(params.skillSource).flatMap((source) => mapSource(source) ?? []);
  const examples = parseExampleEntries(params.examples ?? params.skillExamples);
  // `||` is needed because a failed search returns an empty string, at which `??` would stop.
  const exampleImage = pickExampleImage(params.gameplayImages) || pickExampleImage(params.defaultGameplayImage);
  const { signature, pubKey } = extractPackSignature(item.extendInfo, 'skillSignature');
  // A flag is absent if the gallery sent nothing, which differs from false. The support flags
  // compare with the text `'true'`, but `installed` with the boolean, so a value of the other type
  // gives false.
  return {
    id: contentId ?? skillId ?? '',
    slug: skillId ?? contentId ?? '',
    name: anyStringOf(item.title) ?? anyStringOf(params.skillName) ?? skillId ?? '',
    description,
    category: columnName,
    ...(icon && { icon }),
    ...(author && { author }),
    ...(packUrl && { packUrl }),
    ...(installCount && { installCount }),
    ...(isPresent(params.supportInstall) && { supportInstall: params.supportInstall === 'true' }),
    ...(isPresent(params.supportDelete) && { supportDelete: params.supportDelete === 'true' }),
    ...(isPresent(item.installed) && { serverInstalled: item.installed === true }),
    ...(introduction && introduction !== description.trim() && { introduction }),
    ...(sources.length > 0 && { sources }),
    ...(examples.length > 0 && { examples }),
    ...(exampleImage && { exampleImage }),
    ...(signature && { signature, signaturePubKey: pubKey }),
  };
}

function mapSource(source: Fields) {
  // The arrow function keeps `map` from passing the index to `firstText`, which takes several
  // candidates.
  const [name, value, desc] = [source.name, source.value, source.desc].map((field) => firstText(field));
  // A description alone doesn't make a source.
  if (!name && !value) return undefined;
  return { ...(name && { name }), ...(value && { value }), ...(desc && WEB_ADDRESS.test(desc) && { desc }) };
}

export function parseExampleEntries(raw: unknown): MarketExample[] {
  return toEntryList(raw).flatMap((entry) => {
    const fields = fieldsOf(entry);
    // The entry itself is the first candidate, so the plain text `'plain'` becomes a name, while
    // an object is searched for `zh` first. An entry without a name is dropped even if it has an
    // address.
    const name = [entry, fields.zh, fields.name, fields.title, fields.text, fields.query].map(textOf).find(Boolean);
    const actionUrl = textOf(fields.actionUrl) ?? textOf(fields.url);
    return name ? [{ name, ...(actionUrl && { actionUrl }) }] : [];
  });
}

/** Returns the first web address at any depth, or an empty string. */
export function pickExampleImage(raw: unknown): string {
  // Arrays and objects are searched in property order, and the first result that isn't empty wins.
  if (typeof raw === 'object' && raw) return Object.values(raw).map(pickExampleImage).find(Boolean) ?? '';
  const text = textOf(raw) ?? '';
  if (text.startsWith('[')) return pickExampleImage(withinDepth(parseJson(text)));
  return WEB_ADDRESS.test(text) ? text : '';
}

/**
 * Keeps false, 0 and empty text, which a plain truth test would lose.
 */
function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}
