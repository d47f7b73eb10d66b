/*
 * Derives what the market pages show from the loaded page and the installed list: tabs, the items
 * of a tab, search results, featured items, install state and labels. The functions keep no state
 * and return new values or their input, and a page that isn't loaded counts as one without
 * columns. Column names are compared in normalized form, and skills by `skillKey`.
 */
import type { MarketPage, MarketSkill } from '#shared/skills/market';
import type { SkillRecord } from '#shared/skills/skills';
import { dedupeMarketItems } from '../store/gallery-columns.ts';
import { skillKey } from './market-snapshot.ts';

export const ALL_TAB = '全部';

function normalizeColumnName(name: string): string {
  return name.replace(/\s+/g, '').toLowerCase();
}

/** "全部", then each column's name once. */
export function categoryTabs(page: MarketPage | undefined): string[] {
  const tabs = [ALL_TAB, ...(page?.columns ?? []).map(({ columnName }) => columnName)];
  const keys = tabs.map(normalizeColumnName);
  // Drops blank names and later duplicates, keeping the first spelling: "AI 工具" and "ai工具" share
  // the key "ai工具", so just the first becomes a tab.
  return tabs.filter((_, index) => keys[index] && keys.indexOf(keys[index]) === index);
}

export function itemsOfTab(page: MarketPage | undefined, tab: string): MarketSkill[] {
  const columns = (page?.columns ?? []).filter(
    ({ columnName }) => tab === ALL_TAB || normalizeColumnName(columnName) === normalizeColumnName(tab),
  );
  // The same skill may stand in several columns, above all in the tab that joins them.
  return dedupeMarketItems(columns.flatMap(({ contents }) => contents));
}

export function searchItems(items: MarketSkill[], query: string): MarketSkill[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return items;
  return items.filter(({ name, slug, description, author = '' }) => {
    // Words contain no whitespace, so the line breaks keep a word from matching across the end of
    // one field and the start of the next.
    const text = `${name}\n${slug}\n${description}\n${author}`.toLowerCase();
    return words.every((word) => text.includes(word));
  });
}

/** The leading items of every column, taken in turns. */
export function featuredItems(page: MarketPage | undefined): MarketSkill[] {
  // Rank is the outer loop: columns [a1, a2] and [b1] give a1, b1, a2. A column with no item at a
  // rank adds nothing.
  const leading = [0, 1, 2].flatMap((rank) => (page?.columns ?? []).flatMap(({ contents }) => contents[rank] ?? []));
  return dedupeMarketItems(leading).filter(canInstallItem);
}

/** Why a skill can't be installed yet, if it has a package. */
export const INSTALLED_UNKNOWN = '暂时无法读取已安装的技能，请稍候';

export function canInstallItem({ packUrl, supportInstall }: MarketSkill): boolean {
  // A missing `supportInstall` counts as supported; just an explicit false rules the skill out.
  return Boolean(packUrl) && supportInstall !== false;
}

/** The user's own skills never count, whatever they are called. */
export function findInstalled(installed: readonly SkillRecord[], { slug }: MarketSkill): SkillRecord | undefined {
  return installed.find(({ id, source }) => source !== 'local' && skillKey(id) === skillKey(slug));
}

export function matchesInstalled(installed: readonly SkillRecord[], item: MarketSkill): boolean {
  return findInstalled(installed, item) !== undefined;
}

/** Stands in for the agent's record until the agent lists the skill. */
export function upsertOptimisticInstalled(installed: SkillRecord[], item: MarketSkill): SkillRecord[] {
  // Returns the same array if the skill is there already, so a real record isn't doubled or
  // overwritten.
  if (matchesInstalled(installed, item)) return installed;
  const { slug, description, icon, author } = item;
  const flags = { enabled: true, ready: true, modelVisible: true, userInvocable: true, commandVisible: true };
  // The slug serves as the id, which lets `findInstalled` match this entry right away.
  return [...installed, { id: slug, name: slug, description, source: 'market', ...flags, icon, author }];
}

export function firstExampleName({ examples = [] }: Pick<MarketSkill, 'examples'>): string | undefined {
  // Blank names are skipped, so the result is a trimmed, non-empty name or undefined.
  return examples.map(({ name }) => name.trim()).find(Boolean);
}

export function usageLabel(count: string | undefined): string {
  // A final "w" after a digit becomes "万", with any space between them removed: "1.2 w" gives
  // "1.2万次使用". Other units stay as they are.
  return count ? `${count.replace(/(\d)\s*w$/i, '$1万')}次使用` : '';
}

const NUMBERING = '(?:\\d{1,2}|[一二三四五六七八九十]{1,3})[.、]';
/**
 * Allows no whitespace after the numbering and the gap that may follow it, so a sentence with
 * spaces isn't taken for a heading.
 */
const INTRO_LEVEL1_LINE = new RegExp(`^${NUMBERING}\\s*\\S+$`);
/**
 * Takes a heading of 1 to 24 characters that ends in a colon, with text allowed after it.
 */
const INTRO_LEVEL1_INLINE = new RegExp(`^\\s*${NUMBERING}\\s*[^:：]{1,24}[:：]`);
const MAX_HEADING_LENGTH = 30;

/** Returns the start of an introduction's line that is a numbered heading. */
export function headingOf(line: string): string {
  const trimmed = line.trim();
  // The trimmed text is tested, but the line is returned with its spaces, so that the result stays
  // a prefix of the input.
  if (INTRO_LEVEL1_LINE.test(trimmed) && trimmed.length <= MAX_HEADING_LENGTH) return line;
  // Matches the untrimmed line for the same reason: "  2. 输入：一段 文字" gives "  2. 输入：". An empty
  // string means no heading.
  return INTRO_LEVEL1_INLINE.exec(line)?.[0] ?? '';
}
