/*
 * Pins which typed texts `readDomains` turns into hosts and which it rejects as a whole.
 */
import { expect, test } from 'vitest';
import { readDomains } from './sandbox.ts';

test.each<[string, string[] | undefined]>([
  ['https://www.Baidu.com:8443/s?wd=1', ['www.baidu.com']],
  [' a.com，b.com、*.c.com; api-*.d.cn ', ['a.com', 'b.com', '*.c.com', 'api-*.d.cn']],
  ['baidu。com', ['baidu.com']],
  ['localhost 10.0.0.8 http://oa/', ['localhost', '10.0.0.8', 'oa']],
  ['*', ['*']],
  ['', []],
  ['百度', undefined],
  ['a.com baidu', undefined],
  ['C:\\data', undefined],
  ['a..', undefined],
])('the domains in "%s" are %j', (text, domains) => {
  expect(readDomains(text)).toEqual(domains);
});
