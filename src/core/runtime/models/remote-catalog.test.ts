/*
 * Tests the query for the cloud's models, the mapping of its answer and the sync that applies it.
 * A local HTTP server plays the market: it stores each request body in `bodies` and answers with
 * the next handler from `replies`. The length of `bodies` therefore tells how many queries were
 * really sent.
 */
import { once } from 'node:events';
import { type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { callWithMarketAuth } from '#core/account';
import { directRoutes } from '#core/base';
import type { ModelCatalog } from './catalog.ts';
import { mapModelList, queryRemoteModelCatalog } from './remote-catalog.ts';
import { RemoteModels } from './remote-models.ts';

let market: ReturnType<typeof createServer>;
let replies: ((response: ServerResponse) => void)[];
let bodies: unknown[];

beforeEach(async () => {
  [replies, bodies] = [[], []];
  market = createServer(async (request, response) => {
    bodies.push(await json(request));
    replies.shift()!(response);
  });
  await once(market.listen(0, '127.0.0.1'), 'listening');
});

afterEach(() => {
  market.close();
  market.closeAllConnections();
});

const EMPTY = { modelName: '', provider: '', customHeaders: '', apiKey: '' };
/**
 * A function, because the port is known only after the server has started in `beforeEach`.
 */
const marketUrl = () => `http://127.0.0.1:${(market.address() as AddressInfo).port}/`;
/**
 * The parameter lets `callWithMarketAuth` use this directly as its callback and pass in its own
 * credentials.
 */
const query = (auth = { credential: 'ticket', uid: 'u1', deviceId: 'd1' }) =>
  queryRemoteModelCatalog({ url: marketUrl(), agentId: 'a1', auth });
const model = { modelName: ' One ', modelValue: 'one' };
const good = (response: ServerResponse) => void response.end(JSON.stringify({ contents: [{ modelList: [model] }] }));

test('retries a malformed response once, but not an HTTP error', async () => {
  // The HTML is not JSON, so the query is sent again after a short delay and gets the good answer.
  replies.push((response) => void response.end('<html>'), good);
  expect(await query()).toEqual([{ name: 'One', value: 'one' }]);
  expect(bodies[0]).toMatchObject({ type: 'TAMSEL_ZARN_USER_MODEL_QUERY', pagination: { limit: 500, start: '0' } });

  replies.push((response) => void response.writeHead(500).end('broken'), good);
  await expect(query()).rejects.toThrow('模型查询接口错误（HTTP 500）: broken');
  // Assigning drops the good reply that the HTTP error left unused. An empty body counts as an
  // answer without models and isn't asked for again, so one reply is enough.
  replies = [(response) => void response.end()];
  await expect(query()).rejects.toThrow('模型查询响应为空（modelList 无有效条目）');
});

test('a query that the cloud refuses because it has withdrawn the credential is repeated with a new one', async () => {
  let credential = 'withdrawn';
  const account = {
    ensure: async () => credential,
    // Stands for the account service handing out another credential once the old one is dropped.
    invalidate: async () => void (credential = 'new'),
    getUid: () => 'u1',
    getDeviceId: async () => 'd1',
  };
  replies = [(response) => void response.writeHead(401).end(), good];
  expect(await callWithMarketAuth(account, 'https://market.test', query)).toEqual([{ name: 'One', value: 'one' }]);
});

test('replaces the catalogue only if it has not changed during the query', async () => {
  let isCustomService = false;
  let catalog: ModelCatalog = { models: [], defaultModel: '' };
  const remote = new RemoteModels({
    catalogs: {
      getModelCatalog: () => catalog,
      async applyRemoteModelCatalog(models) {
        // A new object each time. The sync detects a change by comparing object identity, so the
        // stub has to replace the catalogue and not modify it.
        catalog = { models: models as ModelCatalog['models'], defaultModel: '' };
        return catalog;
      },
    },
    settings: { getModelProxyConfig: () => ({ ...EMPTY, apiBase: 'https://models.test' }) },
    gateways: { isGateway: () => !isCustomService },
    account: {
      ensure: async () => 'ticket',
      invalidate: async () => undefined,
      getUid: () => 'u1',
      getDeviceId: async () => 'd1',
    },
    routes: directRoutes,
    market: () => ({ modelQuery: marketUrl(), platformAgentId: 'a1' }),
    agentConfig: { syncModelEndpoint: async () => false },
    agent: { restartWhenIdle: async () => {} },
    log: { info: () => {}, warn: () => {}, error: () => {}, writeAudit: () => {} },
  });
  replies = [good];
  expect([await remote.refreshRemoteModels(), catalog.models]).toEqual([true, [{ name: 'One', value: 'one' }]]);

  const mine = { models: [{ name: 'mine', value: 'mine' }], defaultModel: 'mine' };
  replies = [
    (response) => {
      // The catalogue changes while the request is under way, so the answer comes too late and the
      // user's version has to stay.
      catalog = mine;
      good(response);
    },
  ];
  expect([await remote.refreshRemoteModels(), catalog]).toEqual([false, mine]);
  isCustomService = true;
  // Still two bodies: with a custom service no query is sent at all.
  expect([await remote.refreshRemoteModels(), catalog, bodies.length]).toEqual([false, mine, 2]);
});

test('maps the market response to catalogue entries', () => {
  const upgrade = { description: ' 升级后可用 ' };
  const two = { modelName: 'Two', modelValue: 'two' };
  // `One` comes twice and the first entry wins, while the entry without a value and the `null`
  // ones are dropped. For `Two`, `scoreText` is blank, so the rate is 2 from `moderate`, whose
  // name contains "rate", and `price` comes too late. `Three` has the string 'true' for `gray`,
  // which doesn't count, so it gets no disabled reason either.
  const contents = [
    { packageUpgrade: upgrade, modelList: [{ ...model, gray: true, input: ['Text', 'text', 1] }, { modelName: 'x' }] },
    { modelList: [model, { ...two, gray: true, scoreText: '', moderate: 2, price: '3x' }, null] },
    { packageUpgrade: upgrade, modelList: [{ modelName: 'Three', modelValue: 'three', gray: 'true', 倍率: ' 1.5x ' }] },
    null,
  ];
  expect(mapModelList({ contents })).toEqual([
    { name: 'One', value: 'one', gray: true, disabledReason: '升级后可用', input: ['text'] },
    { name: 'Two', value: 'two', gray: true, rate: '2' },
    { name: 'Three', value: 'three', rate: '1.5x' },
  ]);
});
