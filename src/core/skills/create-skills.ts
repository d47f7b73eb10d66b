/*
 * Assembles the skills feature around services whose module is imported only when something first
 * needs it. The handlers and the agent's entry points go through one shared `load`, and the
 * services ask for the present user through a callback, so they see each change of user without
 * being rebuilt. Signing in starts the updates and the dependency scan. Signing out, leaving and
 * quitting stop them, but load nothing for that purpose.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Feature, UserArea, UserScope } from '#core/base';
import type { SkillsDeps } from './contract.ts';
import { GalleryClient } from './gallery/client.ts';
import type { SkillServices } from './services.ts';

export type Skills = ReturnType<typeof createSkills>;
type Handlers = SkillServices['handlers'];

/** Skills, experts and the market. */
export function createSkills(deps: SkillsDeps) {
  const { isSafeMode } = deps;
  const gallery = new GalleryClient(deps);
  // Joined to the signal of each user who enters, so one abort on quitting reaches whatever work
  // runs under that user's signal.
  const quit = new AbortController();
  let user: UserScope | undefined;
  let loading: Promise<SkillServices> | undefined;
  // The promise itself is kept, so calls that arrive during the import share one set of services.
  const load = () =>
    (loading ??= import('./services.ts').then(({ createSkillServices }) =>
      createSkillServices(deps, gallery, () => user),
    ));

  /** Returns handlers that load the services on their first call. */
  function lazy<A extends keyof Handlers, N extends keyof Handlers[A]>(area: A, names: N[]): Pick<Handlers[A], N> {
    // The names are passed in by hand, because the real handlers don't exist until the import is
    // done. A forwarder looks its handler up at call time, so it returns a promise even where the
    // handler is synchronous.
    const forward =
      (name: N) =>
      async (...args: unknown[]) =>
        ((await load()).handlers[area][name] as (...args: unknown[]) => unknown)(...args);
    return Object.fromEntries(names.map((name) => [name, forward(name)])) as Pick<Handlers[A], N>;
  }

  // Awaits `loading` and doesn't call `load`, so services that were never used aren't imported
  // just to be stopped. An import in progress is waited for.
  async function stop(): Promise<void> {
    const services = await loading;
    services?.updates.stop();
    services?.dependencies.stop();
  }

  const userArea: UserArea = {
    async enter(entered) {
      // Quitting also ends the downloads and the npm and pip processes.
      user = { ...entered, signal: AbortSignal.any([entered.signal, quit.signal]) };
    },
    async leave() {
      if (!user) return;
      // Cleared before the first wait, so the services find no user while they are being stopped.
      // It also makes a second `leave` return at once.
      user = undefined;
      await stop();
      await (await loading)?.forgetUser();
    },
  };

  const feature = {
    userAreas: [userArea],
    handlers: {
      skills: lazy('skills', [
        'list',
        'installMarketSkill',
        'pickLocal',
        'installLocal',
        'uninstall',
        'setEnabled',
        'queryMarketPage',
        'queryMarketColumn',
        'getUpdateState',
        'checkUpdatesNow',
        'setAutoUpdate',
        'getDependencyStates',
        'retryDependencies',
      ]),
      experts: lazy('experts', [
        'list',
        'localAvatar',
        'queryPage',
        'queryTeamPage',
        'queryColumn',
        'queryTeamColumn',
        'memberAvatars',
        'memberRoster',
      ]),
      chips: lazy('chips', ['queryPage', 'queryColumn']),
      dock: lazy('dock', ['setPluginEnabled']),
    },
    async onSignIn(signal) {
      if (isSafeMode) return;
      const { updates, dependencies } = await load();
      if (signal.aborted) return;
      // Signing out during the import may already have run `stop`. Without the check above, the
      // updates would start after it and keep running.
      updates.start();
      // The agent's start unpacks npm and Python and copies the built-in skills.
      await deps.runtime.service.settled();
      if (!signal.aborted) await dependencies.scanAll();
    },
    onSignOut: stop,
    async dispose() {
      quit.abort();
      await stop();
    },
  } satisfies Feature;

  return {
    ...feature,
    gallery,
    prepareAgent: async (userRoot: string) => (await load()).prepareAgent(userRoot),
    builtinSkillSlugs: async () => (await load()).builtinSkillSlugs(),
    serveExpertRepo: async (request: IncomingMessage, response: ServerResponse) =>
      (await load()).serveExpertRepo(request, response),
  };
}
