/*
 * Builds the skill services and the bridge handlers on top of them, and connects their events.
 * Installs and updates both change a skill's folder through `whileUnused`, which first takes the
 * skill from the dependency installer, and both queue its dependencies again afterwards.
 * `prepareAgent` records the Python that an agent starts with, and a later change of Python asks
 * for a restart if it no longer matches that record. The signed-in user is looked up when a call
 * needs it, so one set of services can serve users in turn. Call `forgetUser` before a user's
 * folder is deleted.
 */
import { isDeepStrictEqual } from 'node:util';
import { type UserScope, downloadFile, formatError } from '#core/base';
import type { SkillPython } from '#core/runtime';
import { type BridgeHandlers, IPC } from '#shared/bridge/contract';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import { builtinSkillSlugs } from './builtin/manifest.ts';
import { readDockPluginSkillState, setPluginEnabled } from './builtin/plugin-skills.ts';
import { ensureBuiltinSkills } from './builtin/sync.ts';
import type { SkillsDeps } from './contract.ts';
import { SkillDepsService } from './deps/deps-service.ts';
import { installedPythonPackages } from './deps/missing-packages.ts';
import { spawnRunner } from './deps/runner.ts';
import { SkillVenv } from './deps/venv.ts';
import { ExpertCatalog } from './experts/catalog-cache.ts';
import { createExpertHandlers } from './experts/handlers.ts';
import { createRequestHandler } from './experts/repository.ts';
import { resolveDovrinSkillsDir } from './folders.ts';
import { queryChipsColumn, queryChipsPage } from './gallery/chips.ts';
import { type Gallery, forUser } from './gallery/client.ts';
import { queryMarketColumn, queryMarketPage } from './gallery/market.ts';
import { createInstallHandlers } from './install/handlers.ts';
import { repairSwitches } from './install/installed.ts';
import { type WhileUnused, sweepStaleSkillDirs, whenFoldersAreUnchanged } from './install/swap.ts';
import { sweepWorkDirs } from './packs/unpack.ts';
import { getSkillAutoUpdate, setSkillAutoUpdate } from './updates/auto-update-switch.ts';
import { fetchCatalog } from './updates/catalog.ts';
import { SkillUpdateService } from './updates/update-service.ts';

export type SkillServices = Awaited<ReturnType<typeof createSkillServices>>;

/** Wires up the area's services. This module and its imports load on first use. */
export async function createSkillServices(deps: SkillsDeps, gallery: Gallery, activeUser: () => UserScope | undefined) {
  const { resourcesDir, dataDir, platform, routes, runtime, listAgentSkills, isSafeMode, log } = deps;
  // Reads the active user anew on each call and throws `NOT_SIGNED_IN` if there is none. Don't
  // keep the result in this function's scope, or later calls would work in the folder of a user
  // who has left.
  const user = () => {
    const active = activeUser();
    if (!active) throw new ZarnError('请先登录', 'NOT_SIGNED_IN');
    return active;
  };
  // The user is looked up when a download starts, not when the downloader is made. A download
  // therefore ends when that user's signal aborts, or when the caller's own signal does.
  const downloader = (label: string) => (url: string, file: string, signal?: AbortSignal) =>
    downloadFile(url, file, {
      routes,
      label,
      signal: signal ? AbortSignal.any([user().signal, signal]) : user().signal,
    });

  const programs = runtime.provided.programs();
  async function readPython(userRoot: string): Promise<SkillPython> {
    const venv = new SkillVenv(userRoot, platform.runtimes.venv);
    const [interpreter, siteDir] = await Promise.all([
      venv.skillDepsVenvPythonPath(programs.python),
      venv.usedPySiteDir(),
    ]);
    // Leaves out a missing value instead of storing `undefined`. The strict comparison in
    // `restartIfPythonChanged` tells `{}` from `{ interpreter: undefined }`, so an explicit
    // `undefined` would look like a change and cause a restart.
    return { ...(interpreter && { interpreter }), ...(siteDir && { siteDir }) };
  }
  /** Also the bundled Python's own folder, which the agent uses while there is no environment. */
  async function sitePackages(userRoot: string): Promise<string[]> {
    const { venv: layout, python } = platform.runtimes;
    // Cuts the program's relative path off the end of its full path. With
    // `/app/python/bin/python3` and `bin/python3`, for example, `/app/python/` remains. This needs
    // the full path to end with exactly that relative path.
    const bundled = programs.python.slice(0, -python.programs.python.length);
    const venv = new SkillVenv(userRoot, layout);
    return [venv.pySiteDir, ...(await Promise.all([venv.dir, bundled].map((dir) => layout.sitePackages(dir)))).flat()];
  }
  /** What the running agent was started with. */
  let agentPython: SkillPython = {};
  async function restartIfPythonChanged(): Promise<void> {
    if (!isDeepStrictEqual(await readPython(user().root), agentPython)) await runtime.service.restartWhenIdle();
  }

  const dependencies = new SkillDepsService({
    ...deps,
    user: activeUser,
    layouts: platform.runtimes,
    programs,
    proxyUrlProvider: (url) => routes.resolveProxyUrl(url),
    runner: spawnRunner(platform),
    // Nobody waits for this promise, so a failure has to be caught here. That includes the
    // `NOT_SIGNED_IN` error if the user has left in the meantime.
    onPythonInstalled: () =>
      void restartIfPythonChanged().catch((error: unknown) =>
        log.warn(`[skill-deps] 重启本地服务失败: ${formatError(error)}`),
      ),
    onChanged: (states) => deps.broadcast(IPC.skills.dependencyStatesChanged, states),
  });
  // The common way in for installs, updates and retries. In safe mode it queues nothing, and the
  // callers don't need to check for that themselves.
  const installDependencies = (slug: string, reason: string) => {
    if (!isSafeMode) dependencies.enqueue(slug, { reason });
  };

  // Stops the dependency work on a skill before its folder changes. If the change fails, the old
  // folder still needs its dependencies, so an interrupted installation is queued again. After a
  // success nothing is queued here, since `onInstalled` and `onSkillUpdated` do it for the new
  // version.
  const whileUnused: WhileUnused = async (slug, change) => {
    const wasInstalling = await dependencies.release(slug);
    try {
      return await deps.whileUnused(slug, change);
    } catch (error) {
      if (wasInstalling) installDependencies(slug, 'retry');
      throw error;
    }
  };

  const updates = new SkillUpdateService({
    ...deps,
    enabled: await getSkillAutoUpdate(dataDir),
    setSkillAutoUpdate: (enabled) => setSkillAutoUpdate(dataDir, enabled),
    user,
    fetchCatalog: () => fetchCatalog(gallery),
    downloader: downloader('技能包'),
    whileUnused,
    refreshSkills: listAgentSkills,
    onChanged: (state) => deps.broadcast(IPC.skills.updateStateChanged, state),
    onSkillUpdated: ({ slug }) => installDependencies(slug, 'update'),
  });

  // Keyed by the scope object and not by the user's id, so a new scope starts with a fresh catalog
  // even for the same person. The weak keys let the catalog go together with its scope.
  const catalogs = new WeakMap<UserScope, ExpertCatalog>();
  function catalog(): ExpertCatalog {
    if (!catalogs.has(user())) catalogs.set(user(), new ExpertCatalog(gallery, user(), log));
    return catalogs.get(user())!;
  }

  const skills = {
    ...createInstallHandlers({
      ...deps,
      user,
      whileUnused,
      pythonPackages: async () => installedPythonPackages(await sitePackages(user().root)),
      downloader: downloader('技能安装包'),
      onInstalled: (slug) => installDependencies(slug, 'user'),
    }),
    queryMarketPage: (extraFilters) => forUser(queryMarketPage(gallery, extraFilters)),
    queryMarketColumn: (query) => forUser(queryMarketColumn(gallery, query)),
    getUpdateState: () => updates.getState(),
    checkUpdatesNow: () => updates.checkNow().then(() => updates.getState()),
    setAutoUpdate: (enabled) => updates.setEnabled(enabled).then(() => updates.getState()),
    getDependencyStates: async () => dependencies.getState(),
    async retryDependencies(slug) {
      // A skill that has no state, or one other than `failed`, is left as it is, so repeated
      // clicks don't queue more work.
      if (dependencies.getState()[slug]?.status === 'failed') installDependencies(slug, 'user');
    },
  } satisfies Partial<BridgeHandlers['skills']>;
  const chips: BridgeHandlers['chips'] = {
    queryPage: () => forUser(queryChipsPage(gallery)),
    queryColumn: (query) => forUser(queryChipsColumn(gallery, query)),
  };
  const readExpertRepoConfig = () => runtime.expertRepo.readExpertRepoConfig();

  return {
    updates,
    dependencies,
    handlers: {
      skills,
      chips,
      experts: createExpertHandlers({ user, gallery, catalog, readExpertRepoConfig, routes }),
      dock: {
        // Uses `activeUser()?.root` and not `user()`, so a plug-in can also be switched while
        // nobody is signed in. The root is then undefined.
        setPluginEnabled: (payload: unknown) =>
          setPluginEnabled(payload, { resourcesDir, dataDir, userRoot: activeUser()?.root, log }),
      },
    },
    serveExpertRepo: createRequestHandler({
      catalog,
      userRoot: () => user().root,
      downloader: downloader('专家安装包'),
      log,
    }),
    builtinSkillSlugs: () => builtinSkillSlugs(resourcesDir),

    /** Ends the work for the user who has left. Their folder may be deleted next, so it waits for running changes. */
    async forgetUser(): Promise<void> {
      updates.forgetUser();
      // A plug-in's skills change while its switch is being saved.
      await readDockPluginSkillState(dataDir, log);
      await whenFoldersAreUnchanged();
    },

    /** Readies the skills folder for an agent that is about to start. */
    async prepareAgent(userRoot: string): Promise<SkillPython> {
      // Stands outside the `try`: if the switches can't be repaired, the agent's start fails. The
      // sweeps and the built-in skills below are less vital, and an error there is logged and the
      // start goes on.
      await repairSwitches(userRoot);
      try {
        await sweepWorkDirs(userRoot, log);
        await sweepStaleSkillDirs(resolveDovrinSkillsDir(userRoot), log);
        await ensureBuiltinSkills({
          resourcesDir,
          userRoot,
          log,
          disabledSlugs: await readDockPluginSkillState(dataDir, log),
        });
      } catch (error) {
        log.warn(`[dovrin] 预置 skill 同步失败: ${errorMessage(error)}`);
      }
      // Recorded even when the steps above have failed, because the agent starts with these values
      // in either case.
      agentPython = await readPython(userRoot);
      return agentPython;
    },
  };
}
