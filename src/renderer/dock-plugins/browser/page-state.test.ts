/*
 * Checks the pure functions of page-state.ts against tables of inputs: how a failed load changes
 * the status, and how addresses are shown and read.
 */
import { expect, test } from 'vitest';
import { BLANK_PAGE, readAddress, readableUrl, readPageEvent } from './page-state.ts';

// An undefined status means that the event changes no state: "Aborted" is no failure, and a frame
// within the page can't fail the whole page.
test.each([
  ['ConnectionAborted', true, 'failed'],
  ['ERR_FILE_NOT_FOUND', true, 'missing'],
  ['net::ERR_CERT_AUTHORITY_INVALID', true, 'untrusted'],
  ['Aborted', true, undefined],
  ['ConnectionRefused', false, undefined],
])('a load that fails with %s, in the main frame: %s', (errorDescription, isMainFrame, status) => {
  const event = { type: 'fail', errorDescription, isMainFrame, url: 'http://a/' } as const;
  expect(readPageEvent(event, BLANK_PAGE).state?.status).toBe(status);
});

// %25 and %23 stay encoded because only bytes from %80 up are decoded. %B9%A4 is not valid UTF-8,
// and %E2%80%AE would turn the reading direction round.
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

// A space before the first slash makes the text words. In "a.cn/周报 1.html" it comes after the
// slash, so the address is accepted.
test.each([
  ['上海 天气', undefined],
  ['a.cn/周报 1.html', 'https://a.cn/周报 1.html'],
  ['/home/报告 1.html', 'file:///home/%E6%8A%A5%E5%91%8A%201.html'],
])('the typed address %s leads to %s', (text, address) => {
  expect(readAddress(text)).toBe(address);
});
