/*
 * Checks that masking hides Markdown marks but keeps the length.
 */
import { expect, test } from 'vitest';
import { MASK, maskMarkdownMarks } from './markdown-marks.ts';

// In the last row, "**" touches a space or has no partner, so it stays.
test.each([
  ['比去年增长 **12%**，见 `汇总.xlsx`', '比去年增长 12%，见 汇总.xlsx'],
  ['## 结论 先看 ### 数据', '结论 先看 数据'],
  ['| 步骤 | 用时 | | --- | ---: | | 初稿 | 5 |', '| 步骤 | 用时 | | 初稿 | 5 |'],
  ['2 ** 3 等于 8，a**b，C# 语言', '2 ** 3 等于 8，a**b，C# 语言'],
])('%s', (text, plain) => {
  const masked = maskMarkdownMarks(text);
  expect(masked).toHaveLength(text.length);
  expect(masked.replaceAll(MASK, '')).toBe(plain);
});
