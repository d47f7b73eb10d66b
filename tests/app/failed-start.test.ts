/*
 * Launches the app in an environment in which its window or its core can't start, and expects exit
 * code 1 and a log that names the reason.
 */
import { once } from 'node:events';
import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { computer, setUpJourney } from '../support/journey.ts';

setUpJourney({ app: 'not-started' });

test.each([
  ['window', { PATH: '', ProgramFiles: '', 'ProgramFiles(x86)': '', LOCALAPPDATA: '' }, 'BROWSER_MISSING'],
  ['core', { ZARN_RESOURCES_DIR: import.meta.dirname }, 'services.json'],
])('the log tells why the %s could not start', async (_part, env, reason) => {
  const [code] = await once(await computer.launch(env), 'exit');
  expect(code).toBe(1);
  const logs = join(computer.dataDir, 'pelvoDevuDebug/logs');
  const [day = ''] = await readdir(logs);
  // `[^]*` also matches line breaks, so the three parts may stand on different lines, but in this
  // order.
  expect(await readFile(join(logs, day, 'main.log'), 'utf8')).toMatch(
    new RegExp(`因错误退出[^]*${reason}[^]*应用退出`),
  );
});
