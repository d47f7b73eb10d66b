import { expect, test } from 'vitest';
import { BLANK_PAGE, readableUrl, readPageEvent } from './page-state.ts';

test.each([
  ['ConnectionAborted', true, 'failed'],
  ['ERR_FILE_NOT_FOUND', true, 'missing'],
  ['Aborted', true, undefined],
  ['ConnectionRefused', false, undefined],
])('a load that fails with %s, in the main frame: %s', (errorDescription, isMainFrame, status) => {
  const event = { type: 'fail', errorDescription, isMainFrame, url: 'http://a/' } as const;
  expect(readPageEvent(event, BLANK_PAGE).state?.status).toBe(status);
});

test.each([
  ['file:///D:/%E5%B7%A5%E4%BD%9C/100%25%20a%23.html', 'file:///D:/工作/100%25%20a%23.html'],
  ['http://a/?q=%B9%A4', 'http://a/?q=%B9%A4'],
  ['http://a/%E2%80%AEgpj.exe', 'http://a/%E2%80%AEgpj.exe'],
])('the address %s is shown as %s', (url, shown) => {
  expect(readableUrl(url)).toBe(shown);
  expect(new URL(shown).href).toBe(url);
});

test('an address is shown without a user name that looks like a site', () => {
  expect(readableUrl('http://bank.cn%E2%88%95login:x@other.cn/a@b')).toBe('http://other.cn/a@b');
});
