import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { get } from 'node:https';
import { type AddressInfo, createServer as createSocketServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { httpRequest, mergeSystemCAIntoDefaultTrust, tlsOptions } from '#core/base';
import type { AppProxyInput } from '#shared/network/network';
import { startCloud } from '../../../../dev/cloud/cloud.ts';
import { type DevelopmentProxy, startProxy } from '../../../../dev/proxy.ts';
import { memoryStore } from '../testing/memory-store.ts';
import { AppProxy } from './app-proxy.ts';
import { createNetworkHandlers } from './handlers.ts';

let dataDir: string;
let proxy: DevelopmentProxy;
let service: ReturnType<typeof createServer>;
/** The service's URL, with a host name that only the proxy can resolve. */
let url: string;
let systemProxy: string | Error | undefined;
let secrets: Map<string, string>;
let isStoreBroken: boolean;
let lines: string[];

async function open(): Promise<AppProxy> {
  const logLine = (line: string) => void lines.push(line);
  const store = memoryStore(secrets);
  const network = new AppProxy({
    dataDir,
    platform: {
      async systemProxy() {
        if (systemProxy instanceof Error) throw systemProxy;
        return systemProxy;
      },
      systemNoProxy: () => '.corp.test',
    },
    secrets: {
      ...store,
      async set(...entry) {
        if (isStoreBroken) throw new Error('store is locked');
        await store.set(...entry);
      },
    },
    log: { info: logLine, warn: logLine, error: logLine, writeAudit: () => {} },
  });
  await network.load();
  return network;
}

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'network-'));
  proxy = await startProxy();
  service = createServer((request, response) => response.writeHead(request.url === '/503' ? 503 : 200).end('reached'));
  await once(service.listen(0, '127.0.0.1'), 'listening');
  url = `http://service.test:${(service.address() as AddressInfo).port}/`;
  [systemProxy, secrets, isStoreBroken, lines] = [undefined, new Map(), false, []];
});

afterEach(async () => {
  await proxy.close();
  service.close();
  service.closeAllConnections();
  await rm(dataDir, { recursive: true });
});

const manual = (changes: Partial<AppProxyInput['manual']> = {}): AppProxyInput => ({
  mode: 'manual',
  manual: { address: proxy.address, ...changes },
});
const fetchThrough = (network: AppProxy, address = url) =>
  network.requestWithProxyFallback(address, (agent) => httpRequest(address, { agent }));

test('keeps a password only for the proxy and username it was entered for, across restarts', async () => {
  proxy.access = { username: 'lin', password: ' secret ' };
  let network = await open();
  await network.setAppProxyConfig(manual({ username: 'lin', password: ' secret ' }));
  await network.setAppProxyConfig(manual({ username: 'lin', password: '  ', noProxy: 'near.test' }));
  network = await open();
  expect((await fetchThrough(network)).text).toBe('reached');
  expect(JSON.stringify(await network.getAppProxyConfig())).not.toContain('secret');
  expect(await readFile(join(dataDir, 'app-proxy.json'), 'utf8')).not.toContain('secret');

  const stored = async () => (await network.getAppProxyConfig()).manual?.hasPassword;
  expect(await stored()).toBe(true);
  await network.setAppProxyConfig(manual({ username: 'other' }));
  expect([await stored(), secrets.size]).toEqual([false, 0]);
  await network.setAppProxyConfig(manual({ address: `lin:%20secret%20@${proxy.address}`, password: ' ' }));
  expect((await fetchThrough(network)).text).toBe('reached');
  await network.setAppProxyConfig(manual({ address: 'other.test:80', username: 'lin' }));
  expect([await stored(), secrets.size]).toEqual([false, 0]);
});

test('another mode keeps the manual proxy with its login, but does not use it', async () => {
  proxy.access = { username: 'lin', password: 'secret' };
  let network = await open();
  await network.setAppProxyConfig(manual({ username: 'lin', password: 'secret', noProxy: 'near.test' }));
  const { manual: kept } = await network.getAppProxyConfig();
  await network.setAppProxyConfig({ mode: 'none' });
  network = await open();
  expect(await network.getAppProxyConfig()).toEqual({ mode: 'none', manual: kept });
  expect([await network.resolveProxyUrl(url), await network.readManualProxyAuth()]).toEqual([undefined, undefined]);
  await network.setAppProxyConfig(manual({ username: 'lin', noProxy: 'near.test' }));
  expect((await fetchThrough(network)).text).toBe('reached');
});

test('a password is not sent to a proxy that another program has entered', async () => {
  const file = join(dataDir, 'app-proxy.json');
  await (await open()).setAppProxyConfig(manual({ username: 'lin', password: 'secret' }));
  // As an earlier version has left it, it belongs to the proxy of the first start.
  secrets.delete('app-proxy/manual-address');
  expect(await (await open()).readManualProxyAuth()).toEqual({ username: 'lin', password: 'secret' });
  const settings = JSON.parse(await readFile(file, 'utf8')) as { manual: object };
  await writeFile(file, JSON.stringify({ ...settings, manual: { ...settings.manual, host: 'other.test' } }));
  expect(await (await open()).readManualProxyAuth()).toBeUndefined();
});

test('a change that cannot be fully saved is rolled back', async () => {
  const network = await open();
  await network.setAppProxyConfig(manual({ username: 'lin', password: 'first' }));
  const before = await network.getAppProxyConfig();
  isStoreBroken = true;
  await expect(network.setAppProxyConfig(manual({ username: 'lin', password: 'second' }))).rejects.toThrow('未能保存');
  isStoreBroken = false;
  const file = join(dataDir, 'app-proxy.json');
  await rm(file);
  await mkdir(join(file, 'in the way'), { recursive: true });
  await expect(network.setAppProxyConfig(manual({ username: 'lin', password: 'second' }))).rejects.toThrow();
  await expect(network.setAppProxyConfig(manual({ address: 'a/b' }))).rejects.toThrow('不要包含路径');
  expect(await network.getAppProxyConfig()).toEqual(before);
  expect([...secrets.values()]).toEqual([`lin@${proxy.address}`, 'first']);
});

test('auto mode retries once through the system proxy after a connection failure', async () => {
  const network = await open();
  // IP addresses are tried directly first, and nothing listens on this one.
  const dead = 'http://127.0.0.2:1/?key=secret';
  await expect(fetchThrough(network, dead)).rejects.toThrow('ECONNREFUSED');
  await network.setAppProxyConfig({ mode: 'auto' });
  systemProxy = `http://${proxy.address}`;
  const routes: boolean[] = [];
  const response = await network.requestWithProxyFallback(dead, async (agent) => {
    routes.push(agent !== undefined);
    return httpRequest(agent ? url : dead, { agent });
  });
  expect([response.text, routes]).toEqual(['reached', [false, true]]);
  expect(lines.join('\n')).toMatch(/直连失败（.*ECONNREFUSED.*）/);
  expect(lines.join('\n')).not.toContain('secret');

  const refusal = new Error('HTTP 500');
  await expect(network.requestWithProxyFallback(dead, () => Promise.reject(refusal))).rejects.toBe(refusal);
  await network.setAppProxyConfig({ mode: 'none' });
  await expect(fetchThrough(network, dead)).rejects.toThrow('ECONNREFUSED');
});

test.each([
  ['auto', '', '经系统代理'],
  ['system', '', '经系统代理'],
  ['none', '', '直连'],
  ['manual', '', '经手动代理'],
  ['manual', '.test', '直连'],
] as const)('mode %s with bypass list "%s" routes a request %s', async (mode, noProxy, via) => {
  systemProxy = `http://${proxy.address}`;
  const network = await open();
  await network.setAppProxyConfig({ ...manual({ noProxy }), mode });
  expect(await network.testAppProxy(`${url}503`)).toMatchObject({ ok: via !== '直连', via });
  await network.resolveAppProxyAgent(url);
  await network.resolveAppProxyAgent('http://other.test');
  await network.resolveAppProxyAgent(url);
  expect(lines.filter((line) => line.includes('出网决策: service.test'))).toHaveLength(1);
  expect((await network.testAppProxy(url.replace('service.test', '127.0.0.1'))).ok).toBe(true);
});

test('routes WebSockets through the proxy and verifies the server certificate', async () => {
  const cloud = await startCloud({ dir: dataDir });
  const { port } = new URL(cloud.services.zones.prod.pluginChannel);
  const network = await open();
  await network.setAppProxyConfig(manual());
  const connect = async () => {
    const address = `wss://cloud.pelvodevu.test:${port}${new URL(cloud.services.zones.prod.pluginChannel).pathname}`;
    const agent = await network.resolveAppProxyAgent(address);
    const socket = new WebSocket(address, { agent, ...tlsOptions() });
    return new Promise((resolve, reject) => {
      socket.on('error', reject);
      socket.on('unexpected-response', (request, response) => {
        resolve(response.statusCode);
        request.destroy();
      });
    });
  };
  await expect(connect()).rejects.toThrow('certificate');
  const authority = await readFile(cloud.caFile, 'utf8');
  await mergeSystemCAIntoDefaultTrust({ systemCertificates: async () => [authority] });
  expect(await connect()).toBe(401);
  expect(proxy.reached).toEqual([`cloud.pelvodevu.test:${port}`, `cloud.pelvodevu.test:${port}`]);
  await cloud.close();
});

test('an idle connection through the proxy has a time limit', async () => {
  const cloud = await startCloud({ dir: dataDir });
  const { port } = new URL(cloud.services.zones.prod.pluginChannel);
  const address = `https://cloud.pelvodevu.test:${port}`;
  const network = await open();
  await network.setAppProxyConfig(manual());
  const agent = (await network.resolveAppProxyAgent(address))!;
  const options = { agent, ca: await readFile(cloud.caFile) };
  await new Promise((resolve) => get(address, options, (response) => response.resume().on('close', resolve)));
  const [idle] = Object.values(agent.freeSockets).flat();
  expect(idle?.timeout).toBeGreaterThan(0);
  await cloud.close();
});

test('a WebSocket gives up on a proxy that does not respond', async () => {
  const silent = createSocketServer();
  await once(silent.listen(0, '127.0.0.1'), 'listening');
  const network = await open();
  await network.setAppProxyConfig(manual({ address: `127.0.0.1:${(silent.address() as AddressInfo).port}` }));
  const address = 'wss://service.test/';
  const agent = await network.resolveAppProxyAgent(address);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const socket = new WebSocket(address, { agent, handshakeTimeout: 1000 });
  const failed = once(socket, 'error');
  const [connection] = await once(silent, 'connection');
  vi.advanceTimersByTime(20_000);
  expect(await failed).toMatchObject([{ message: '代理没有响应' }]);
  await once(connection.resume(), 'close');
  silent.close();
});

test('after a sleep, a request waits for the network to come back', async () => {
  const network = await open();
  const { port } = service.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}/`;
  service.close();
  await once(service, 'close');
  await expect(fetchThrough(network, address)).rejects.toMatchObject({ code: 'ECONNREFUSED' });
  network.noteResume();
  let attempts = 0;
  const reply = network.requestWithProxyFallback(address, (agent) => {
    attempts += 1;
    return httpRequest(address, { agent });
  });
  await expect.poll(() => attempts).toBe(2);
  service.listen(port, '127.0.0.1');
  expect((await reply).text).toBe('reached');
});

test('after a sleep, a request also waits for the network behind a proxy of the same computer', async () => {
  const address = 'https://service.test/';
  const failures = ['', 'HTTP/1.1 502 Bad Gateway\r\n\r\n', 'HTTP/1.1 200 OK\r\n\r\n'];
  const local = createSocketServer((socket) => socket.once('data', () => socket.end(failures.shift() ?? '')));
  await once(local.listen(0, '127.0.0.1'), 'listening');
  const network = await open();
  await network.setAppProxyConfig(manual({ address: `127.0.0.1:${(local.address() as AddressInfo).port}` }));
  network.noteResume();
  const reply = network.requestWithProxyFallback(address, async (agent) => {
    if (failures.length > 0) await httpRequest(address, { agent });
    return 'reached';
  });
  expect(await reply).toBe('reached');
  local.close();
});

test('the connectivity test reports what failed', async () => {
  const network = await open();
  expect(await network.testAppProxy(' ')).toEqual({ ok: false, via: '', error: '请输入要测试的网址' });
  expect(await network.testAppProxy('two words')).toMatchObject({
    via: '',
    error: expect.stringMatching(/^网址格式不正确/),
  });
  proxy.access = { username: 'lin', password: 'secret' };
  await network.setAppProxyConfig(manual({ username: 'lin', password: 'wrong' }));
  const refused = { ok: false, status: 407, error: '代理要求鉴权（407），请检查用户名/密码' };
  expect(await network.testAppProxy(url)).toMatchObject(refused);
  expect(await network.testAppProxy('service.test')).toMatchObject(refused);
});

test("passes the proxy settings to the agent's processes", async () => {
  systemProxy = 'http://system:1';
  const network = await open();
  expect(await network.childEnvironment()).toMatchObject({
    HTTPS_PROXY: 'http://system:1',
    ZARN_HTTP_PROXY: 'http://system:1',
    no_proxy: 'localhost,127.0.0.1,::1,.local,.corp.test',
  });
  await network.setAppProxyConfig({ mode: 'none' });
  expect(await network.childEnvironment()).toMatchObject({ all_proxy: '', NO_PROXY: '*' });
  await network.setAppProxyConfig(manual({ username: 'lin', password: 'p@ss', noProxy: 'a.test; b.test' }));
  expect(await network.childEnvironment()).toMatchObject({
    https_proxy: `http://lin:p%40ss@${proxy.address}`,
    NO_PROXY: 'localhost,127.0.0.1,::1,.local,a.test,b.test',
  });
});

test("saving the settings replaces the agent's old proxy, also if only the system's has changed", async () => {
  systemProxy = 'http://office.test:1';
  const network = await open();
  let given = await network.childEnvironment();
  const restarts: string[] = [];
  const restart = (name: string) => async () => {
    restarts.push(`${name} ${(given = await network.childEnvironment()).HTTPS_PROXY ?? 'direct'}`);
  };
  const hasOldProxy = async () => !(await network.isCurrentEnvironment(given));
  const agent = { hasOldProxy, restart: restart('now'), restartWhenIdle: restart('idle') };
  const handlers = createNetworkHandlers({ network, agent, log: { warn: (line) => void lines.push(line) } });
  const save = async (input: AppProxyInput, expected: string[]) => {
    await handlers.setAppProxyConfig(input);
    await expect.poll(() => restarts.splice(0)).toEqual(expected);
  };

  systemProxy = undefined;
  await save({ mode: 'system' }, ['idle direct']);
  systemProxy = new Error('the script is unreachable');
  await save({ mode: 'auto' }, []);
  await save({ mode: 'none' }, ['now ']);
  await save(manual(), [`now http://${proxy.address}`]);
  await save({ mode: 'auto' }, ['now direct']);
});

test('falls back to auto mode when the settings file is corrupt or unreadable', async () => {
  const file = join(dataDir, 'app-proxy.json');
  for (const text of ['{"mode":"manual","manual":{"host":"a","port":0}}', '{', '{"mode":"other"}']) {
    await writeFile(file, text);
    expect(await (await open()).getAppProxyConfig()).toEqual({ mode: 'auto' });
  }
  await mkdir(file);
  expect(await (await open()).getAppProxyConfig()).toEqual({ mode: 'auto' });
});
