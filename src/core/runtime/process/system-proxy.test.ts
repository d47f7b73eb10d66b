import { expect, test } from 'vitest';
import { parseInternetSettings, proxyEnv } from './system-proxy.ts';

const settings = (enabled: string, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    ${enabled}
    ProxyServer    REG_SZ    ${server}
`;

test.each([
  ['0x1', 'proxy:7890', 'http://proxy:7890'],
  ['0x1', 'https://proxy:7890', 'https://proxy:7890'],
  ['0x1', 'http=one:80;https=two:443;ftp=three:21', 'http://two:443'],
  ['0x1', 'http=one:80', 'http://one:80'],
  ['0x1', 'socks=one:1080', undefined],
  ['0x0', 'proxy:7890', undefined],
])('system proxy %s %s', (enabled, server, expected) => {
  expect(parseInternetSettings(settings(enabled, server))).toBe(expected);
});

test('children reach their own computer without the proxy', () => {
  const { https_proxy, NO_PROXY } = proxyEnv('http://proxy:1');
  expect([https_proxy, NO_PROXY]).toEqual(['http://proxy:1', 'localhost,127.0.0.1,::1,.local']);
  expect(proxyEnv(undefined)).toEqual({ ZARN_HTTP_PROXY: '' });
});
