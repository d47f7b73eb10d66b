import { expect, test } from 'vitest';
import { withoutRemoteUrls } from './block-requests.ts';

test.each([
  'url(https://a.example/x)',
  'URL( "https://a.example/x")',
  'u\\rl(https://a.example/x)',
  '\\75\r\n\\00072l(https://a.example/x)',
  '-webkit-image-set("data:," 1x, "https://a.example/x" 2x)',
])('disables %j', (value) => {
  expect(withoutRemoteUrls(`p { background: ${value} }`)).toMatch(/^p \{ background: blocked\(/);
});

test('keeps embedded images and other functions', () => {
  const css = 'p { --a: url(data:image/png;base64,AAAA); content: "(" counter(a) "\\9"; color: var(--b) }';
  expect(withoutRemoteUrls(css)).toBe(css);
});
