import { expect, test } from 'vitest';
import { linkFromText } from './links.ts';

test.each([
  [' https://a.example/x ', { href: 'https://a.example/x', text: 'https://a.example/x' }],
  ['HTTPS://a.example', { href: 'HTTPS://a.example', text: 'HTTPS://a.example' }],
  ['[季报](https://a.example/q)', { href: 'https://a.example/q', text: '季报' }],
  ['[](https://a.example)', undefined],
  ['[季报](HTTPS://a.example)', undefined],
  ['curl https://a.example', undefined],
  ['', undefined],
])('%j', (code, link) => {
  expect(linkFromText(code)).toEqual(link);
});
