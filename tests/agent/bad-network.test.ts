import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { type AddressInfo, type Socket, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { signIn } from '../support/person.ts';

declare const zarn: ZarnApi;

const TURNS = 50;
const CONVERSATIONS = 5;
const FAULT_RATE = 0.08;
const STALL_MS = 500;

setUpJourney({ app: 'not-started' });

/** Puts a TCP relay in front of the cloud. While `isFaulty`, it resets, cuts and stalls connections at random. */
async function startRelay() {
  const file = join(computer.dir, 'installation/resources/services.json');
  const services = await readFile(file, 'utf8');
  const cloudPort = /https:\/\/127\.0\.0\.1:(\d+)/.exec(services)![1]!;
  const relay = { isFaulty: false, faults: 0 };
  const sockets = new Set<Socket>();
  const server = createServer((client) => {
    const cloud = connect(Number(cloudPort), '127.0.0.1');
    const stall = () => {
      cloud.pause();
      setTimeout(() => cloud.resume(), STALL_MS);
    };
    const faults = [() => client.resetAndDestroy(), () => client.destroy(), stall];
    client.pipe(cloud);
    cloud.on('data', (chunk) => {
      if (client.destroyed) return;
      client.write(chunk);
      if (!relay.isFaulty || Math.random() >= FAULT_RATE) return;
      faults[relay.faults++ % faults.length]!();
    });
    cloud.on('close', () => client.end());
    client.on('close', () => cloud.destroy());
    for (const socket of [client, cloud]) sockets.add(socket.on('error', () => undefined));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  await writeFile(file, services.replaceAll(`:${cloudPort}`, `:${(server.address() as AddressInfo).port}`));
  return relay;
}

test('every turn ends and the core survives on a network that breaks connections', { timeout: 240_000 }, async () => {
  const relay = await startRelay();
  await startApp();
  await signIn(page);
  relay.isFaulty = true;

  const ends = await page.evaluate(
    async ({ turns, conversations }) => {
      const runTurn = (id: string) =>
        new Promise<string>((resolve) => {
          const stop = zarn.chat.onStream(({ type, conversationId }) => {
            if (conversationId !== id || (type !== 'done' && type !== 'error')) return;
            stop();
            resolve(type);
          });
          // A send that fails is also pushed as an "error" event.
          zarn.chat.send(id, '你好', { permissionProfile: 'default' }).catch(() => undefined);
        });
      const seen: string[] = [];
      const converse = async () => {
        const { id } = await zarn.chat.createConversation('你好', undefined, 'devu');
        for (let turn = 0; turn < turns / conversations; turn += 1) seen.push(await runTurn(id));
      };
      await Promise.all(Array.from({ length: conversations }, converse));
      return seen;
    },
    { turns: TURNS, conversations: CONVERSATIONS },
  );

  expect(ends).toHaveLength(TURNS);
  expect(ends).toContain('done');
  expect(relay.faults).toBeGreaterThan(5);
  expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  expect(await computer.log()).not.toContain('[crash]');
});
