/*
 * Starts the application with a deliberate block of its event loop and checks that the log names
 * the blocking function once, and that the drift report describes the same stall.
 */
import { expect, test } from 'vitest';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';

setUpJourney({ app: 'not-started' });

test('a blocked event loop is reported once, with the blocking function', async () => {
  await startApp({ ZARN_LOOP_BLOCK_MS: '1500' });
  const lines = async (tag: string) => (await computer.log()).split('\n').filter((line) => line.includes(tag));
  await expect.poll(() => lines('<- measureSync'), { timeout: 30_000 }).toHaveLength(1);
  const [profile = ''] = await lines('<- measureSync');
  expect(profile).toMatch(/ WARN \[loop-profile\] .* top=\[blockLoop \(main\.js:\d+\) <- /);

  // A busy machine may cause additional stalls.
  const blocked = /blocked=\d{4}ms/.exec(profile)?.[0];
  // The duration links the two reports: with `blocked=1512ms` in the profile, only drift lines
  // containing that text count.
  expect((await lines('[loop-drift]')).filter((line) => line.includes(`${blocked}`))).toEqual([
    expect.stringMatching(/ ERROR .* slow=\[loop\.block \d{4}ms.*\] .* ipcInFlight=\[/),
  ]);
  expect((await lines('main.loop_drift')).filter((line) => line.includes('loop.block'))).not.toEqual([]);
  await computer.closeWindow(page);
});
