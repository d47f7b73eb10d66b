import type { MarketColumnPage, MarketColumnQuery, MarketFilterItem, MarketPage } from '../skills/market.ts';
import type {
  LocalSkillInstallResult,
  MarketSkillInstallInput,
  SkillDepsState,
  SkillDetail,
  SkillRecord,
  SkillUpdateState,
} from '../skills/skills.ts';
import { operation, push } from './define.ts';

export const skills = {
  /** Returns an empty list while the agent is unreachable. */
  list: operation<() => Promise<SkillRecord[]>>(),
  /** The agent finds the skill by its name or slug. */
  getDetail: operation<(name: string) => Promise<SkillDetail>>(),
  install: operation<(slug: string) => Promise<SkillRecord>>(),
  /** `targets` are the frameworks that now have the skill. */
  installMarketSkill: operation<(input: MarketSkillInstallInput) => Promise<{ targets: string[] }>>(),
  /** Asks the user for a skill's folder or ZIP file. Returns null if they cancel. */
  pickLocal: operation<(kind: 'folder' | 'zip') => Promise<string | null>>(),
  /** Installs every skill that the folder or the ZIP file holds. */
  installLocal: operation<(path: string) => Promise<LocalSkillInstallResult[]>>(),
  /** Throws for a built-in skill. */
  uninstall: operation<(skillId: string) => Promise<void>>(),
  setEnabled: operation<(skillId: string, enabled: boolean) => Promise<void>>(),
  queryMarketPage: operation<(extraFilters?: MarketFilterItem[]) => Promise<MarketPage>>(),
  queryMarketColumn: operation<(query: MarketColumnQuery) => Promise<MarketColumnPage>>(),
  getUpdateState: operation<() => Promise<SkillUpdateState>>(),
  /** Resolves once the check has ended. */
  checkUpdatesNow: operation<() => Promise<SkillUpdateState>>(),
  setAutoUpdate: operation<(enabled: boolean) => Promise<SkillUpdateState>>(),
  /** By the name of the skill's folder. A skill is missing until its turn comes. */
  getDependencyStates: operation<() => Promise<Record<string, SkillDepsState>>>(),
  /** Installs a skill's packages again after a failure. Resolves at once. */
  retryDependencies: operation<(slug: string) => Promise<void>>(),

  dependencyStatesChanged: push<Record<string, SkillDepsState>>(),
  updateStateChanged: push<SkillUpdateState>(),
};
