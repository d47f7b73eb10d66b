/*
 * Switches a dock plug-in several times, lets the user leave while those calls are under way,
 * deletes the folder and checks that nothing brings it back.
 */
import { existsSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { createSkills } from './create-skills.ts';
import { createUserFolder } from './testing/user-folder.ts';

test("nothing is written into a user's folder after they have left, because it may have been deleted", async () => {
  const folder = createUserFolder();
  folder.ship({ slug: 'in-app-browser' });
  const runtime = { provided: { programs: () => ({}) } };
  const { userAreas, handlers } = createSkills({
    ...folder,
    dataDir: folder.dir,
    platform: {},
    runtime,
    broadcast() {},
  } as never);
  const switchPlugin = (enabled: boolean) =>
    handlers.dock.setPluginEnabled({ id: 'browser', enabled, skills: ['in-app-browser'] });
  await userAreas[0]!.enter?.(folder.user);
  await switchPlugin(false);
  const changes = [switchPlugin(true), switchPlugin(false), switchPlugin(true)];
  // The services have seen the calls.
  await new Promise((resolve) => setImmediate(resolve));
  // The deletion has to come after `leave`, which waits until the services have forgotten the
  // user.
  await userAreas[0]!.leave();
  rmSync(folder.userRoot, { recursive: true, force: true });
  // The calls may settle after the user is gone, and must then still report success instead of
  // rejecting.
  expect(await Promise.all(changes)).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  expect(existsSync(folder.userRoot)).toBe(false);
});
