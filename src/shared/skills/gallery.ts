/** Values of the gallery's protocol. */

export const API_PREFIX = '/gallery/v1';
export const PAGE_QUERY_PATH = '/agent/user/query';
export const COLUMN_QUERY_PATH = '/agent/column/query';

/** The page type of the skill market. */
export const PAGE_TYPE = 'SKILL_MARKET';
export const CHIPS_PAGE_TYPE = 'CHIPS';
export const EXPERT_PAGE_TYPE = 'EXPERT';
export const EXPERT_TEAM_PAGE_TYPE = 'EXPERT_TEAM';

/** The column that lists everything, and is therefore no category. */
export const ALL_COLUMN_NAME = '全部';

/** Whether a pack's entry is litter of the packing computer. It is neither signed nor unpacked. */
export function shouldIgnoreZipEntry(name: string): boolean {
  return name.split(/[\\/]/).some((part) => ['__MACOSX', '.DS_Store', 'Thumbs.db'].includes(part));
}
