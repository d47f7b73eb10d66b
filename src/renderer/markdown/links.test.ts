import { expect, test } from 'vitest';
import { dockLinkTarget, linkFromText } from './links.ts';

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

test.each([
  ['https://a.example/x#y', 'https://a.example/x#y'],
  ['out/%E5%AD%A3%E6%8A%A5.md#L3', 'out/季报.md'],
  ['file:///C:/out/a%20b.docx', 'C:\\out\\a b.docx'],
  ['C#%E5%85%A5%E9%97%A8.docx', 'C#入门.docx'],
  ['%E5%91%A8%E6%8A%A5#3.docx', '周报#3.docx'],
  ['README#install', 'README'],
  ['README.md:12', 'README.md'],
  ['C:%5Cout%5Ca.ts:12:5', 'C:\\out\\a.ts'],
  ['file://nas/home/%E5%91%A8%E6%8A%A5.docx', '\\\\nas\\home\\周报.docx'],
  ['mailto:a@b.example', undefined],
  ['#top', undefined],
])('the dock target of %s is %s', (href, target) => {
  expect(dockLinkTarget(href)).toBe(target);
});
