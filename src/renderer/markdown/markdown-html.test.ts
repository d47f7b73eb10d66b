import { expect, test } from 'vitest';
import { markdownToHtml } from './markdown-html.ts';

test('what a document cannot use becomes text, and references are resolved', () => {
  const html = markdownToHtml(
    '- [x] 见[季报][1] $a<b$\n- [ ] ![图](https://a.example/?q=1)\n\n$$\nx^2\n$$\n\n[1]: https://a.example/q',
  );
  expect(html.replaceAll('\n', '')).toBe(
    '<ul><li>☑ 见<a href="https://a.example/q">季报</a> $a&lt;b$</li><li>☐ 图</li></ul><p>$$x^2$$</p>',
  );
});
