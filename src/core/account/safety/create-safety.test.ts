/*
 * Signs a user in against the test cloud, wires both safety services through `createSafety` and
 * compares their decisions with what that cloud rejects. Agent actions go through `handle`, and a
 * file goes through `checkFile`. The login must finish before the first event, because requests
 * are sent for the signed-in account. The last step logs out to show the replies given without an
 * account.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { directRoutes } from '#core/base';
import { TurnRegister } from '#core/turns';
import { REJECTED_WORD } from '../../../../dev/cloud/safety.ts';
import { setUpCloud, browserUser } from '../testing/account.ts';
import { createSafety } from './create-safety.ts';

const fixture = setUpCloud();

test('checks agent actions on behalf of the signed-in user', async () => {
  const { handlers, locker, credential, log } = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await handlers.startLogin();
  await credential();
  const { behaviorSecurity, riskControl } = createSafety({
    account: locker,
    turns: new TurnRegister(),
    log,
    routes: directRoutes,
    appVersion: '1.0.0',
    url: () => fixture.cloud.services.zones.prod.contentSafety,
    upload: async () => ({ ok: false, error: '' }),
    emitLiveness() {},
    emitRiskEvent() {},
    abortRun: async () => {},
    redactPersistedCloud() {},
    rereadConversation() {},
  });
  let id = 0;
  const decide = async (command: string, more: object = {}) => {
    const tool = { id: 't1', name: 'run_command', arguments: { command } };
    const event = { version: 1, mode: 'authorize', stage: 'tool.before', sessionId: 'c1', tool, ...more };
    // Replies are cached by user and event id, so each event needs a new id. Reusing one with
    // another command would be answered as a conflict, not with a verdict.
    return (await behaviorSecurity.handle({ ...event, eventId: `e${++id}` })).decision;
  };
  expect([await decide('ls'), await decide(REJECTED_WORD)]).toEqual(['allow', 'deny']);

  const stagedPath = join(fixture.dataDir, 'staged');
  await mkdir(stagedPath);
  await writeFile(join(stagedPath, 'SKILL.md'), `# ${REJECTED_WORD}`);
  const install = { stage: 'skill.before_install', skill: { name: 's', source: 'market', stagedPath } };
  expect(await decide('install', install)).toBe('deny');
  expect(await riskControl.checkFile({ name: `${REJECTED_WORD}.png`, url: 'https://files/1' })).toBe('reject');

  await handlers.logout();
  await locker.clear();
  // Without an account the request fails, so the word denied above is now allowed, while the
  // install is reported as unavailable.
  expect([await decide(REJECTED_WORD), await decide('install', install)]).toEqual(['allow', 'unavailable']);
});
