import { fieldsOf, textOf } from '#shared/lib/fields';
import type { MarketPage, MarketSkill } from '#shared/skills/market';
import type { SkillRecord } from '#shared/skills/skills';
import { storableColumns } from '../store/gallery-columns.ts';
import { readStored, writeStored } from '../store/page-storage.ts';

const MARKET_SNAPSHOT_KEY = 'zarn.market-snapshot';
/**
 * The titles of installed skills by name. Stored, because the questions of earlier tasks name skills too, and the stored
 * market may lack them.
 */
export const SKILL_TITLES_KEY = 'zarn.connector-skill-titles';

/** The agent knows the built-in skills by their slugs, and the market doesn't list them. */
const BUILTIN_TITLES = new Map([
  ['cloud-drive', '云空间'],
  ['in-app-browser', '内置浏览器'],
  ['workspace-dock', '工作区'],
  ['write-a-skill', '编写技能'],
]);

/** Built on first use, so that the start doesn't parse the snapshot. */
let snapshotIndex: Map<string, MarketSkill> | undefined;

export function readMarketSnapshot(): MarketPage | undefined {
  const stored = readStored(localStorage, MARKET_SNAPSHOT_KEY);
  const { pageId, columns } = fieldsOf(stored);
  return typeof pageId === 'string' && Array.isArray(columns) ? (stored as MarketPage) : undefined;
}

export function writeMarketSnapshot(page: MarketPage): void {
  snapshotIndex = buildMarketItemIndex(page);
  writeStored(localStorage, MARKET_SNAPSHOT_KEY, { ...page, columns: storableColumns(page.columns) });
}

export function skillKey(text = ''): string {
  return text.trim().toLocaleLowerCase();
}

/** Maps the `skillKey` of each slug, id and name to the first item that has it. */
export function buildMarketItemIndex(page: MarketPage | undefined): Map<string, MarketSkill> {
  const index = new Map<string, MarketSkill>();
  for (const item of page?.columns.flatMap(({ contents }) => contents) ?? []) {
    for (const key of [item.slug, item.id, item.name].map(skillKey)) if (key && !index.has(key)) index.set(key, item);
  }
  return index;
}

function listedSkill(name: string): MarketSkill | undefined {
  snapshotIndex ??= buildMarketItemIndex(readMarketSnapshot());
  return snapshotIndex.get(skillKey(name));
}

const notedTitles = () => fieldsOf(readStored(localStorage, SKILL_TITLES_KEY));
const listedTitle = (name: string) => listedSkill(name)?.name.trim() || BUILTIN_TITLES.get(name);

/** Remembers what each installed skill is called. `connectorTitles` are by connector id. */
export function noteSkillTitles(skills: SkillRecord[], connectorTitles: ReadonlyMap<string, string>): void {
  const noted = notedTitles();
  const titles = { ...noted };
  for (const { id, name, source, connectorId = '' } of skills) {
    const ownTitle = connectorTitles.get(connectorId) ?? name;
    titles[name] = source === 'local' ? ownTitle : (listedTitle(id) ?? textOf(noted[name]) ?? name);
  }
  if (JSON.stringify(titles) !== JSON.stringify(noted)) writeStored(localStorage, SKILL_TITLES_KEY, titles);
}

/** The title that the market or its connector gives a skill, whose own name is often just a slug. */
export function skillDisplayOf(name: string): string {
  return textOf(notedTitles()[name]) || listedTitle(name) || name;
}

/**
 * A market skill often has an icon only in the market. A web address in the skill's own files isn't requested: the agent
 * may have written it, and it can carry what the agent has read.
 */
export function skillIconOf({
  id,
  icon = '',
  source,
}: Pick<SkillRecord, 'id' | 'icon' | 'source'>): string | undefined {
  if (icon && !/^https?:/i.test(icon)) return icon;
  return source === 'local' ? undefined : listedSkill(id)?.icon;
}
