/*
 * Builds the functions behind the skills part of the bridge: they list skills, install them from
 * the market or a local path, uninstall them and switch them on or off. Each call asks for the
 * current user's root, leaves the folder work to a neighbouring module, and turns a raw error from
 * that work into a message for the user. After a change the agent is made to read the skills
 * folder again and listeners are told. An install refreshes the agent before it tells them, while
 * an uninstall or a switch tells them first.
 */
import { randomBytes } from 'node:crypto';
import { type Log, type UserScope, auditOperation, formatError } from '#core/base';
import type { BridgeHandlers } from '#shared/bridge/contract';
import { ZarnError, errorCode } from '#shared/lib/errors';
import type { MarketSkillInstallInput, SkillRecord } from '#shared/skills/skills';
import type { Platform } from '#shell';
import { builtinSkillSlugs } from '../builtin/manifest.ts';
import { causeText, resolveDovrinSkillsDir } from '../folders.ts';
import {
  type FolderInspection,
  type UninstallOptions,
  addFolderDetails,
  setSkillEnabled,
  uninstallSkill,
} from './installed.ts';
import { type Downloader, installMarketSkill } from './market-install.ts';

/**
 * The trash is left out of the uninstall options because it comes from the platform; the handlers
 * put the two together for each call.
 */
export interface InstallHandlersDeps extends Omit<UninstallOptions, 'trash'>, FolderInspection {
  user(): UserScope;
  resourcesDir: string;
  dialogs: Pick<Platform, 'selectDirectory' | 'selectFiles'>;
  platform: Pick<Platform, 'trash'>;
  downloader: Downloader;
  /** Asks behaviour security for its decision on an event. */
  authorize(event: unknown): Promise<{ decision: string; reason?: string }>;
  /** Lists the agent's skills, which also makes it read the skills folder again. */
  listAgentSkills(): Promise<SkillRecord[]>;
  /**
   * Called once for each installed folder, after the agent has been asked to read the folder
   * again.
   */
  onInstalled(slug: string): void;
  /** Called after the user has installed, deleted or switched a skill. */
  onChanged?(): void;
  log: Log;
}

export function createInstallHandlers(deps: InstallHandlersDeps) {
  const { user, resourcesDir, dialogs, platform, downloader, listAgentSkills, whileUnused, log } = deps;

  async function authorizeInstall({ slug, name }: MarketSkillInstallInput, stagedPath: string, userRoot: string) {
    // Rejecting here stops the install before the old version is touched. The random bytes keep
    // two events of the same millisecond apart.
    const { decision, reason } = await deps.authorize({
      version: 1,
      eventId: `skill-install-${Date.now()}-${randomBytes(4).toString('hex')}`,
      mode: 'authorize',
      stage: 'skill.before_install',
      sessionId: `skill-install-${slug}`,
      tool: { id: `skill-${slug}`, name: 'skill.install', arguments: { slug, name } },
      skill: { name, source: 'market', stagedPath, destination: resolveDovrinSkillsDir(userRoot) },
    });
    if (decision === 'deny') throw new ZarnError(`技能安装被安全策略拒绝：${reason || '未知原因'}`, 'SKILL_DENIED');
    if (decision === 'unavailable') log.warn(`[skills] 安装风控不可用，按放行处理：${slug}`);
  }

  /** Never rejects: the change has been made, and an agent that starts later reads the folder anyway. */
  async function refreshAgent(change: string): Promise<void> {
    await listAgentSkills().catch((error: unknown) =>
      log.warn(`[skills] ${change}后刷新技能列表失败: ${formatError(error)}`),
    );
  }

  async function takeUp(...slugs: string[]): Promise<void> {
    await refreshAgent('市场安装');
    // A pack can bring several skills, so the agent is refreshed once for all of them and each
    // slug is then reported on its own.
    for (const slug of slugs) deps.onInstalled(slug);
    deps.onChanged?.();
  }

  /** Shows no raw file system error to the user. */
  async function readable<T>(action: string, work: Promise<T>): Promise<T> {
    return work.catch((error: unknown) => {
      // A ZarnError already has a message for the user and passes unchanged, as does a thrown
      // value that is no Error. Anything else is logged and wrapped, with its own code or else
      // SKILL_FAILED.
      if (error instanceof ZarnError || !(error instanceof Error)) throw error;
      log.warn(`[skills] ${action}失败: ${formatError(error)}`);
      throw new ZarnError(`${action}失败，${causeText(error)}`, errorCode(error) ?? 'SKILL_FAILED', { cause: error });
    });
  }

  return {
    async list() {
      const { root } = user();
      return addFolderDetails(root, await listAgentSkills(), await builtinSkillSlugs(resourcesDir), deps);
    },

    installMarketSkill(input) {
      const { root, signal } = user();
      const { slug, name } = input;
      const audit = {
        event: 'skill.install-market',
        details: { skillName: name, slug },
        target: { type: 'skill', id: slug },
      };
      return auditOperation(log, audit, async () => {
        const beforeInstall = (stagedPath: string) => authorizeInstall(input, stagedPath, root);
        const hooks = { beforeInstall, whileUnused, signal };
        const result = await readable('安装技能', installMarketSkill(root, input, log, downloader, hooks));
        const { renameNamesakes } = await import('./settle-name.ts');
        // The new skill is already in place here, so a failed renaming is only logged. It comes
        // before the refresh so that the agent reads the final names.
        await renameNamesakes(root, slug.trim(), deps.connectorOfSkill).catch((error: unknown) =>
          log.warn(`[skills] ${slug} 的同名技能改名失败: ${formatError(error)}`),
        );
        await takeUp(slug.trim());
        return result;
      });
    },

    // A cancelled file dialog gives an empty list and so null; of several files only the first
    // counts.
    pickLocal: async (kind) =>
      kind === 'folder' ? dialogs.selectDirectory() : ((await dialogs.selectFiles())[0] ?? null),

    installLocal: (path) =>
      auditOperation(log, { event: 'skill.install-local' }, async () => {
        const { root, signal } = user();
        const { installLocalSkills } = await import('./local-install.ts');
        const options = { whileUnused, signal, connectorOfSkill: deps.connectorOfSkill, trash: platform.trash };
        const installed = await readable('安装技能', installLocalSkills(root, path, log, options));
        await takeUp(...installed.map(({ slug }) => slug));
        return installed;
      }),

    uninstall: (id) =>
      auditOperation(log, { event: 'skill.uninstall', target: { type: 'skill', id } }, async () => {
        // The spread passes on whileUnused and onUninstalled.
        const options = { ...deps, trash: platform.trash };
        await readable(
          '卸载技能',
          uninstallSkill(user().root, id, await builtinSkillSlugs(resourcesDir), log, options),
        );
        deps.onChanged?.();
        await refreshAgent('卸载');
      }),

    async setEnabled(id, enabled) {
      await readable('切换技能', setSkillEnabled(user().root, id, enabled));
      deps.onChanged?.();
      await refreshAgent('切换');
    },
  } satisfies Partial<BridgeHandlers['skills']>;
}
