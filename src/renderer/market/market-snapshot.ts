import { fieldsOf, textOf } from '#shared/lib/fields';
import type { MarketPage, MarketSkill } from '#shared/skills/market';
import { storableColumns } from '../store/gallery-columns.ts';
import { readStored, writeStored } from '../store/page-storage.ts';

const MARKET_SNAPSHOT_KEY = 'zarn.market-snapshot';
/** The titles of connectors by the names of their skills. Stored, because the questions of earlier tasks name skills too. */
export const CONNECTOR_TITLES_KEY = 'zarn.connector-skill-titles';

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

const connectorTitles = () => fieldsOf(readStored(localStorage, CONNECTOR_TITLES_KEY));

export function noteConnectorTitle(skillName: string, title: string): void {
  const titles = connectorTitles();
  if (titles[skillName] !== title) writeStored(localStorage, CONNECTOR_TITLES_KEY, { ...titles, [skillName]: title });
}

/** The title that the market or its connector gives a skill, whose own name is often just a slug. */
export function skillDisplayOf(name: string): string {
  return textOf(connectorTitles()[name]) || listedSkill(name)?.name.trim() || BUILTIN_TITLES.get(name) || name;
}

/** The market's icon for a skill, which often has none of its own. */
export function skillIconOf(name: string): string | undefined {
  return listedSkill(name)?.icon;
}
