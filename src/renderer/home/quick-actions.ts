/*
 * Loads the gallery's quick actions and converts them to the payload that the rail shows. It asks
 * for the page first, then for the column of every category in parallel, merges both lists of
 * chips and keeps the scenes that match a mode. The rail later picks the scenes for its
 * environment with `resolveSupportedScenes`.
 */
import type { ZarnApi } from '#shared/bridge/contract';
import type { DevuMode, Environment } from '#shared/chat/chat';
import type { ChipsCategory, ChipsItem, ChipsPage } from '#shared/skills/market';
import { PRESET_PAYLOAD } from './preset-actions.ts';

/**
 * Applies to the column query alone. The page's own chips are added to it, so a category can end
 * up with more.
 */
const COLUMN_LIMIT = 20;
/**
 * `satisfies` rejects a name that is no mode, but doesn't notice a missing one. The wider type
 * lets `includes` take any scene name.
 */
const SCENES: readonly string[] = ['devu', 'code', 'design'] satisfies DevuMode[];

export interface QuickAction {
  chip_name: string;
  contentId?: string;
  /** The prompt. */
  content: string;
  icon?: string;
}

export interface QuickCategory {
  category_name: string;
  icon?: string;
  chips: QuickAction[];
}

export interface QuickActionPayload {
  version: number;
  data: { scene: DevuMode; support_mode: string[]; task_categories: QuickCategory[] }[];
}

/** The gallery's quick actions, or the built-in ones if it has none. Throws if it can't be reached. */
export async function loadQuickActions(chips: ZarnApi['chips']): Promise<QuickActionPayload> {
  const payload = await fetchQuickActionsFromCloud(chips);
  // Also falls back when the gallery has scenes but none of them matches a mode.
  return payload.data.length > 0 ? payload : PRESET_PAYLOAD;
}

async function fetchQuickActionsFromCloud(chips: ZarnApi['chips']): Promise<QuickActionPayload> {
  const page = await chips.queryPage();
  async function complete(category: ChipsCategory): Promise<ChipsCategory> {
    const query = { pageId: page.pageId, columnId: category.columnId, start: 0, limit: COLUMN_LIMIT };
    // A failed column costs only its extra chips, and the category keeps those from the page. A
    // failed `queryPage` rejects the whole load.
    const column = await chips.queryColumn(query).catch(() => undefined);
    return column ? { ...category, chips: mergeChips(category.chips, column.chips) } : category;
  }
  const scenes = await Promise.all(
    page.scenes.map(async (scene) => ({ ...scene, categories: await Promise.all(scene.categories.map(complete)) })),
  );
  return mapChipsToPayload({ ...page, scenes });
}

/**
 * Puts the page's chips first and drops repeats by `contentId`, or by name where that is
 * undefined. Ids a, b followed by b, c give a, b, c. `add` returns the set, which is truthy, so a
 * first occurrence passes the filter.
 */
function mergeChips(first: ChipsItem[], column: ChipsItem[]): ChipsItem[] {
  const seen = new Set(['']);
  return [...first, ...column].filter(
    ({ chipName, contentId = chipName }) => !seen.has(contentId) && seen.add(contentId),
  );
}

/** The chips' skills are dropped, since they may not be installed. */
function mapChipsToPayload({ version, scenes }: ChipsPage): QuickActionPayload {
  // The filter has to come before the mapping, as it is what justifies the cast to `DevuMode`.
  const data = scenes
    .filter(({ scene }) => SCENES.includes(scene))
    .map(({ scene, supportMode, categories }) => ({
      scene: scene as DevuMode,
      support_mode: supportMode,
      task_categories: categories.map(({ name, icon, chips }) => ({
        category_name: name,
        icon,
        chips: chips.map(({ chipName, contentId, content, icon }) => ({
          chip_name: chipName,
          contentId,
          content,
          icon,
        })),
      })),
    }));
  return { version, data };
}

/** The scenes that are offered in the environment. */
export function resolveSupportedScenes({ data }: QuickActionPayload, environment: Environment) {
  // Every environment other than the cloud counts as `local_win`.
  const supportMode = environment === '云端' ? 'cloud_sandbox' : 'local_win';
  return data.filter(({ support_mode }) => support_mode.includes(supportMode));
}
