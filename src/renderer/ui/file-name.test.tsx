import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { FileName } from './file-name.tsx';

test.each([
  ['华东地区季度销售总结报告（领导审阅版）.docx', '阅版）.docx'],
  ['quarterly-sales-report-final.docx', 't-final.docx'],
  ['工作总结.md', ''],
  ['Müller U\u0308bersicht.md', 'U\u0308bersicht.md'],
  // The second half of a text from right to left would stand on the wrong side.
  ['يىللىق خىزمەت خۇلاسىسى.docx', ''],
])('"%s" always shows the end "%s"', (name, end) => {
  expect(renderToStaticMarkup(<FileName name={name} />)).toContain(`data-end="${end}"`);
});
