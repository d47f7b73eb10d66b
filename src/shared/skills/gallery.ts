/**
 * Values of the protocol of the gallery, the market's catalogs. Except for the two paths, the protocol leaves them open:
 * they were chosen here and must be compared with the real service. docs/peers.md names the symptom of each wrong one.
 */

export const API_PREFIX = '/gallery/v1';
export const PAGE_QUERY_PATH = '/agent/user/query';
export const COLUMN_QUERY_PATH = '/agent/column/query';

/** The page type of the skill market. */
export const PAGE_TYPE = 'SKILL_MARKET';
export const CHIPS_PAGE_TYPE = 'CHIPS';
export const EXPERT_PAGE_TYPE = 'EXPERT';
export const EXPERT_TEAM_PAGE_TYPE = 'EXPERT_TEAM';
export const CONNECTOR_PAGE_TYPE = 'CONNECTOR';
/** The page that names the update feed. */
export const UPDATE_PAGE_TYPE = 'PELVODEVU_PC_UPDATE';

/** Selects this product's skills and quick actions. */
export const ZARN_TYPE_FILTER = [{ key: 'zarnType', values: ['PC'] }];
export const EXPERT_OS_FILTER = [{ key: 'os', values: ['windows'] }];
export const CONNECTOR_OS_FILTER = [{ key: 'osType', values: ['Windows'] }];

/** Lists the items of a column as on its page. */
export const COLUMN_SORT_TYPE = 'ORDER';

/** The `code` of a reply that carries no connectors because the last ones are still current. */
export const DATA_NO_CHANGE = 'DATA_NO_CHANGE';

/** The column that lists everything, and is therefore no category. */
export const ALL_COLUMN_NAME = '全部';

/** Whether a pack's entry is litter of the packing computer. It is neither signed nor unpacked. */
export function shouldIgnoreZipEntry(name: string): boolean {
  return name.split(/[\\/]/).some((part) => ['__MACOSX', '.DS_Store', 'Thumbs.db'].includes(part));
}
