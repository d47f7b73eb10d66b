import { once } from 'node:events';
import { type IncomingMessage, createServer, request as openRequest } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { directRoutes } from '#core/base';
import { createPlatform } from '#shell';
import { ModelGateways } from './gateways.ts';
import { MemoryModelProxy } from './memory-model-proxy.ts';

test('proxies the memory sidecar to the account models and rejects other callers', async () => {
  const received: unknown[] = [];
  const service = createServer(({ url, headers }, response) => {
    received.push([url, headers.businesscredential, headers['x-quov-trace-id'], headers.authorization]);
    response.end('{}');
  });
  await once(service.listen(0, '127.0.0.1'), 'listening');
  const modelApi = `http://127.0.0.1:${(service.address() as AddressInfo).port}/model/v1`;
  const zone = { modelApi };
  const pipePath = createPlatform().pipePath(`memory-models:${process.pid}`);
  const ignore = () => {};
  const proxy = new MemoryModelProxy({
    gateways: new ModelGateways({ prod: zone, green: zone, blue: zone }, () => 'prod'),
    account: { ensure: async () => 'ticket', invalidate: async () => {}, isReloginRequired: () => false },
    routes: directRoutes,
    proxyKey: () => 'local-key',
    pipePath,
    uid: () => 'u1',
    log: { info: ignore, warn: ignore, error: ignore, writeRaw: ignore },
  });
  await proxy.start();
  onTestFinished(() => {
    proxy.dispose();
    service.close();
    service.closeAllConnections();
  });

  const callModel = async (to: object, path: string, key = 'local-key') => {
    const call = openRequest({ ...to, path, method: 'POST', headers: { authorization: `Bearer ${key}` } });
    const [reply] = (await once(call.end('{"model":"own"}'), 'response')) as [IncomingMessage];
    await text(reply);
    return reply.statusCode;
  };
  const { port } = new URL(proxy.origin);
  expect(await callModel({ port, host: '127.0.0.1' }, '/any/embeddings')).toBe(200);
  expect(await callModel({ socketPath: pipePath }, '/tamsel/v1/sse-api/chat')).toBe(200);
  expect(await callModel({ socketPath: pipePath }, '/any/embeddings', 'guessed')).toBe(401);
  expect(received).toEqual([
    ['/any/embeddings', 'ticket', undefined, undefined],
    ['/tamsel/v1/sse-api/chat', 'ticket', 'memory_u1', undefined],
  ]);
});
