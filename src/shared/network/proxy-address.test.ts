/*
 * Checks how typed proxy addresses are parsed or rejected with a message, that a built proxy URL
 * can be parsed back into its parts, and how hosts are matched against a bypass list.
 */
import { expect, test } from 'vitest';
import { isProxyBypassedHost } from './hosts.ts';
import { buildManualProxyUrl, parseManualProxyAddress } from './proxy-address.ts';

// An explicit 80 or 443 must survive although `URL` drops it as the scheme's default, while an
// address without a port gets 8080. A malformed percent sequence leaves the whole password as
// typed.
test.each([
  [' proxy.test:3128 ', { host: 'proxy.test', port: 3128 }],
  ['http://proxy.test:80', { host: 'proxy.test', port: 80 }],
  ['https://proxy.test:443/', { host: 'proxy.test', port: 443 }],
  ['http://proxy.test', { host: 'proxy.test', port: 8080 }],
  ['proxy.test：3128', { host: 'proxy.test', port: 3128 }],
  ['[::1]:3128', { host: '::1', port: 3128 }],
  ['[::1]:80', { host: '::1', port: 80 }],
  ['lin:p%40ss%@proxy.test:80', { host: 'proxy.test', port: 80, username: 'lin', password: 'p%40ss%' }],
  ['lin:p%40ss@proxy.test', { host: 'proxy.test', port: 8080, username: 'lin', password: 'p@ss' }],
])('parses the address %s', (address, expected) => {
  expect(parseManualProxyAddress(address)).toEqual(expected);
});

// Port 0 gets through `URL` and fails the range check, but 65536 already fails to parse, hence the
// different messages.
test.each([
  [' ', /^请填写代理地址$/],
  ['socks5://proxy.test:1080', /^仅支持 HTTP 代理/],
  ['proxy.test:8080/path', /不要包含路径$/],
  ['proxy.test:0', /^代理端口需在 1-65535 之间$/],
  ['proxy.test:65536', /^代理地址格式不正确/],
  ['two words', /^代理地址格式不正确/],
])('rejects the address %j', (address, message) => {
  expect(() => parseManualProxyAddress(address)).toThrow(message);
});

test('the proxy URL preserves special characters in credentials', () => {
  const url = new URL(buildManualProxyUrl({ host: '::1', port: 3128, username: 'a@b' }, 'p:/#?'));
  expect([url.host, decodeURIComponent(url.username), decodeURIComponent(url.password)]).toEqual([
    '[::1]:3128',
    'a@b',
    'p:/#?',
  ]);
});

test.each([
  ['corp.test', '.corp.test', true],
  ['a.CORP.test', 'other;corp.test', true],
  ['a.corp.test', '10.0.0.1，corp.test、other.test', true],
  ['notcorp.test', 'corp.test', false],
  ['[fd00::1]', 'fd00::1', true],
  ['git.corp.test', '*.example.test;*.corp.test', true],
  ['corp.test', 'example.test *.corp.test', true],
  ['10.0.0.8', '*.corp.test;10.*', true],
  ['100.0.0.8', '10.*', false],
  ['172.31.0.8', '172.16.0.0/12', true],
  ['172.32.0.8', '172.16.0.0/12', false],
  ['any.test', ' * ', true],
  ['any.test', ' , ;', false],
])('matches %s against the bypass list %j', (host, list, isBypassed) => {
  expect(isProxyBypassedHost(host, list)).toBe(isBypassed);
});
