import { expect, test } from 'vitest';
import { resolveMarkdownLinkPath } from './link-path.ts';

test.each([
  ['images/a.png?raw=1#top', 'docs/readme.md', { relative: 'docs/images/a.png' }],
  ['../../a.png', 'docs/readme.md', { relative: 'a.png' }],
  ['/%E5%9B%BE.png', 'docs\\readme.md', { relative: 'docs/图.png' }],
  ['100%.png', 'readme.md', { relative: '100%.png' }],
  ['a.png', 'C:\\ws\\readme.md', { relative: 'C:/ws/a.png' }],
  ['../a.png', '/home/lin/ws/readme.md', { absolute: '/home/lin/a.png' }],
  ['D:%5Cdata%5Ca.png', 'readme.md', { absolute: 'D:\\data\\a.png' }],
  ['../a.png', '\\\\nas\\home\\docs\\readme.md', { absolute: '\\\\nas\\home\\a.png' }],
  ['file:///D:/a.png', 'readme.md', { absolute: 'D:\\a.png' }],
  ['\\\\host\\share', 'readme.md', { absolute: '\\\\host\\share' }],
  ['3#%E6%A5%BC.xlsx', '/ws/readme.md', { absolute: '/ws/3#楼.xlsx' }],
  ['#1楼.xlsx#进度', 'readme.md', { relative: '#1楼.xlsx' }],
  ['D:/2#机组/说明.md#1.2', 'readme.md', { absolute: 'D:/2#机组/说明.md' }],
  ['LICENSE#mit', 'readme.md', { relative: 'LICENSE' }],
  ['#1.2节', 'readme.md', undefined],
  ['#top', 'readme.md', undefined],
  ['javascript:alert(1)', 'readme.md', undefined],
  ['..', 'docs/readme.md', undefined],
])('resolves %s in %s', (href, path, expected) => {
  expect(resolveMarkdownLinkPath(href, path)).toEqual(expected);
});
