/*
 * Runs `initSecrets` on a store backed by a map, then feeds the result to the frame builder and
 * the log guard. The tests use the map directly to see what was persisted and to plant a damaged
 * entry.
 */
import { beforeEach, expect, test } from 'vitest';
import type { SecretStore } from '../contract.ts';
import { memoryStore } from '../testing/memory-store.ts';
import { pipePaths } from './pipes.ts';
import { collectSecretValuesForLogGuard, initSecrets } from './runtime-secrets.ts';
import { buildSecretsFramePayload } from './secrets-frame.ts';

const log = { info: () => {}, warn: () => {}, error: () => {}, writeAudit: () => {} };

let stored: Map<string, string>;
let store: SecretStore;

beforeEach(() => {
  stored = new Map();
  store = memoryStore(stored);
});

test('reuses persistent secrets and generates new tokens on each run', async () => {
  const first = await initSecrets(store, log);
  // A second call on the same store acts as the next start of the application.
  const second = await initSecrets(store, log);
  expect([second.proxyKey, second.localAuth]).toEqual([first.proxyKey, first.localAuth]);
  // 24 random bytes make 48 hex digits after the prefix.
  expect(first.e2aToken).toMatch(/^e2a_[0-9a-f]{48}$/);
  expect(second.e2aToken).not.toBe(first.e2aToken);
  expect([...stored.values()].join()).not.toContain(first.e2aToken);

  // `sk` is a number here, so the whole set is replaced, and the new `sk` has 64 hex digits from
  // 32 bytes.
  stored.set('local-relay/default', '{"ak":"a","sk":1,"agentId":"x"}');
  expect((await initSecrets(store, log)).localAuth.sk).toHaveLength(64);
});

test('fails when the store does not persist a secret', async () => {
  // The write seems to succeed but stores nothing, which only reading the secret back can reveal.
  store.set = async () => {};
  await expect(initSecrets(store, log)).rejects.toThrow('安全存储写入校验失败');
});

test('each child receives only its own secrets, and the log guard covers them all', async () => {
  const secrets = await initSecrets(store, log);
  const source = {
    secrets,
    pipes: pipePaths({ pipePath: (key) => key }),
    deviceId: 'd1',
    phone: { uid: 'u1', apiKey: 'k1' },
  };
  const agent = buildSecretsFramePayload('agent', source);
  const gateway = buildSecretsFramePayload('gateway', source);
  expect(agent).toMatchObject({ e2aToken: secrets.e2aToken, proxyKey: secrets.proxyKey, uid: 'u1', deviceId: 'd1' });
  expect(gateway).toMatchObject({ e2aToken: secrets.e2aToken, localAuth: secrets.localAuth, apiKey: 'k1' });
  for (const field of ['localAuth', 'apiKey']) expect(agent).not.toHaveProperty(field);
  expect(agent.pipes).toMatchObject({ model: 'model' });
  for (const { pipes } of [agent, gateway]) expect(pipes).not.toHaveProperty('desktopAgent');
  for (const field of ['proxyKey', 'pluginWsToken', 'ostrum']) expect(gateway).not.toHaveProperty(field);

  let frames = JSON.stringify([agent, gateway]);
  // With the guarded values cut out, a remaining run of 32 hex digits would be a secret that the
  // guard misses. 32 is the length of `ak`, the shortest of them; the hyphens in `agentId` keep it
  // from matching.
  for (const secret of collectSecretValuesForLogGuard(secrets)) frames = frames.replaceAll(secret, '');
  expect(frames).not.toMatch(/[0-9a-f]{32}/);
});
