import { expect, test } from 'vitest';
import { isChangedBySpreadsheets } from '../ui/clipboard.ts';
import { markdownToHtml } from './markdown-html.ts';

test('what a document cannot use becomes text, and references are resolved', () => {
  const html = markdownToHtml(
    '- [x] 见[季报][1]和[附件](附件.md) $a<b$\n- [ ] ![图](https://a.example/?q=1)\n\n$$\nx^2\n$$\n\n[1]: https://a.example/q',
  );
  expect(html.replaceAll('\n', '')).toBe(
    '<ul><li>☑ 见<a href="https://a.example/q">季报</a>和<a>附件</a> $a&lt;b$</li><li>☐ 图</li></ul><p>$$x^2$$</p>',
  );
});

test('the lines of a list item and of a formula stay apart', () => {
  const html = markdownToHtml('3) 成绩\n   >90 分\n\n$$\na \\le\nb\n$$');
  expect(html.replaceAll('\n', '')).toBe(
    '<ol start="3" data-mark=")"><li>成绩<br>&gt;90 分</li></ol><p>$$a \\le<br>b$$</p>',
  );
});

test('a table keeps numbers that a spreadsheet program would change', () => {
  for (const text of ['=单价', '(0.021)', '1:1000']) expect(isChangedBySpreadsheets(text)).toBe(true);
  for (const text of ['(1,200)', '(0.5)', '9:30', '+5%']) expect(isChangedBySpreadsheets(text)).toBe(false);
  const cells = markdownToHtml('| 周次 | 账号 | 金额 |\n| --- | ---: | --- |\n| 1-2 | 6222021234567890123 | 1,200 |')
    .split('\n')
    .filter((line) => line.startsWith('<td'));
  expect(cells).toEqual([
    `<td style="mso-number-format:'\\@'">1-2</td>`,
    `<td style="text-align:right;mso-number-format:'\\@'">6222021234567890123</td>`,
    '<td>1,200</td>',
  ]);
});
