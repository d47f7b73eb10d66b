/*
 * Sends many chat turns through a proxy that breaks connections and checks that each turn still
 * ends, with success or an error, and that the app recovers once the network does. The cloud is
 * first given a host name that forces its traffic through the proxy. Faults are switched on only
 * after sign-in and off again before the last task, so those two steps run on a steady network.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { NetworkFaults } from '../../dev/network-faults.ts';
import { startProxy } from '../../dev/proxy.ts';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { headline, signIn, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

/**
 * Must be divisible by CONVERSATIONS. 50 over 5 gives 10 turns each; over 6 the loop would run 9
 * times in each conversation, and 54 results would fail the length check.
 */
const TURNS = 50;
const CONVERSATIONS = 5;
/** Set NETWORK_FAULT_SEED to try another series of faults. */
const SEED = Number(process.env.NETWORK_FAULT_SEED ?? 1);

setUpJourney({ app: 'not-started' });

/** The app never proxies loopback addresses, so the cloud gets a name that only the proxy resolves. */
async function moveCloudBehindProxy(): Promise<void> {
  // Only the host changes; the scheme comes back through `$1`, and port and path stay. This has to
  // happen before the app starts.
  const file = join(computer.dir, 'installation/resources/services.json');
  const services = await readFile(file, 'utf8');
  await writeFile(file, services.replaceAll(/(https|wss):\/\/127\.0\.0\.1/g, '$1://cloud.pelvodevu.test'));
}

test('every turn ends and the core survives on a network that breaks connections', { timeout: 240_000 }, async () => {
  const proxy = await startProxy();
  onTestFinished(() => proxy.close());
  await moveCloudBehindProxy();
  await startApp();
  await page.getByRole('button', { name: '网络设置' }).waitFor();
  // Done before sign-in, because the new host name can't be reached without the proxy.
  await page.evaluate(
    (address) => zarn.network.setAppProxyConfig({ mode: 'manual', manual: { address } }),
    proxy.address,
  );
  await signIn(page);
  const faults = new NetworkFaults({ seed: SEED, rate: 0.25, maxStallMs: 3000 });
  proxy.faults = faults;

  const ends = await page.evaluate(
    async ({ turns, conversations }) => {
      const runTurn = (id: string, text: string) =>
        new Promise<string>((resolve) => {
          // Subscribes before sending, so even a turn that fails at once is seen. Events of the
          // other conversations, which run at the same time, are ignored.
          const stop = zarn.chat.onStream(({ type, conversationId }) => {
            if (conversationId !== id || (type !== 'done' && type !== 'error')) return;
            stop();
            resolve(type);
          });
          // A send that fails is also pushed as an "error" event.
          zarn.chat.send(id, text, { permissionProfile: 'default' }).catch(() => undefined);
        });
      const seen: string[] = [];
      const converse = async () => {
        const { id } = await zarn.chat.createConversation('你好', undefined, 'devu');
        // Turns within a conversation wait for each other. Even ones send a greeting, odd ones a
        // request whose tool fails.
        for (let turn = 0; turn < turns / conversations; turn += 1)
          seen.push(await runTurn(id, turn % 2 ? '失败工具' : '你好'));
      };
      await Promise.all(Array.from({ length: conversations }, converse));
      return seen;
    },
    { turns: TURNS, conversations: CONVERSATIONS },
  );

  expect(ends).toHaveLength(TURNS);
  expect(new Set(ends)).toEqual(new Set(['done', 'error']));
  // Each kind of fault must have struck at least once, or the run would say little about it.
  for (const count of Object.values(faults.injected)) expect(count).toBeGreaterThan(0);
  expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);

  proxy.faults = undefined;
  await startTask(page, '列出文件');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(await computer.log()).not.toContain('[crash]');
});
