/*
 * Reads the market's skills into a map by slug and compares it with the installed skills to plan
 * the updates. Addresses are compared without their query, so a link that differs just in its
 * query isn't an update. Planning downloads and writes nothing; it sorts skills into lists for the
 * caller to act on.
 */
import { isHttpsUrl, stripUrlQuery } from '#core/base';
import type { MarketSkill } from '#shared/skills/market';
import type { MarketSkillInstallInput } from '#shared/skills/skills';
import type { SkillLog } from '../folders.ts';
import type { Gallery } from '../gallery/client.ts';
import { queryMarketColumn, queryMarketPage } from '../gallery/market.ts';
import { readColumn } from '../gallery/pages.ts';
import type { InstalledSkill } from '../install/installed.ts';
import type { SkillOrigin } from '../packs/origin.ts';

export type SkillCatalogEntry = MarketSkillInstallInput;

export interface SkillUpdateItem extends SkillCatalogEntry {
  sourceUrl: string;
  reason: 'url-changed';
  /** What the installed version's marker says. */
  origin: SkillOrigin;
}

export interface SkillUpdatePlan {
  updates: SkillUpdateItem[];
  /** Skills without a recorded address. They take the market's current one, without a download. */
  baselines: { slug: string; origin: SkillOrigin }[];
  /**
   * A skill whose address hasn't changed is in none of the three lists, so their lengths needn't
   * add up to the number of installed skills.
   */
  skipped: { slug: string; reason: string }[];
}

/** The whole market by slug. A skill that is listed twice keeps its first entry. */
export async function fetchCatalog(gallery: Gallery): Promise<Map<string, SkillCatalogEntry>> {
  const catalog = new Map<string, SkillCatalogEntry>();
  const add = ({ slug, name, packUrl, signature, signaturePubKey }: MarketSkill) => {
    if (!slug || !packUrl || catalog.has(slug)) return;
    // The key is taken over only along with a signature. An entry with a key alone therefore
    // counts as unsigned, not as a mismatch.
    catalog.set(slug, { slug, name: name || slug, packUrl, ...(signature && { signature, signaturePubKey }) });
  };
  const { pageId, columns } = await queryMarketPage(gallery);
  for (const { columnId, contents } of columns) {
    const column = await readColumn((slice) => queryMarketColumn(gallery, { pageId, columnId, ...slice }));
    // The page's own contents go in before the rest of the column, so they win where both list a
    // slug.
    [...contents, ...column].forEach(add);
  }
  return catalog;
}

export interface PlanOptions {
  catalog: ReadonlyMap<string, SkillCatalogEntry>;
  locals: InstalledSkill[];
  log: SkillLog;
}

export function planSkillUpdates({ catalog, locals, log }: PlanOptions): SkillUpdatePlan {
  const { updates, baselines, skipped }: SkillUpdatePlan = { updates: [], baselines: [], skipped: [] };
  for (const { slug, origin } of locals) {
    const entry = catalog.get(slug);
    const sourceUrl = stripUrlQuery(entry?.packUrl ?? '');
    if (!entry) {
      skipped.push({ slug, reason: '市场目录无此条目' });
    } else if (!isHttpsUrl(entry.packUrl)) {
      skipped.push({ slug, reason: '条目无可用安装地址' });
    } else if (!origin) {
      // The user's own skill, or a connector's. Anyone could publish a pack under the same slug.
      skipped.push({ slug, reason: '非市场安装的技能' });
    } else if (!origin.sourceUrl) {
      log.info(`[skill-update] ${slug} 无 URL 基线，记当前市场地址为基线: ${sourceUrl}`);
      // The address is recorded as if this version had come from it. The skill stays as it is
      // until the market's address differs from this one.
      baselines.push({ slug, origin: { ...origin, sourceUrl } });
    } else if (origin.sourceUrl !== sourceUrl) {
      log.info(`[skill-update] ${slug} 安装地址变更: ${origin.sourceUrl} → ${sourceUrl}`);
      updates.push({ ...entry, sourceUrl, reason: 'url-changed', origin });
    }
  }
  const slugs = updates.map(({ slug }) => slug).join(',') || '无';
  log.info(
    `[skill-update] 更新计划: 待更新 ${updates.length}（${slugs}），记基线 ${baselines.length}，跳过 ${skipped.length}`,
  );
  return { updates, baselines, skipped };
}
