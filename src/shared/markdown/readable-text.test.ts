/*
 * Checks that Markdown turns into the text a reader would see: marks, link targets and table rules
 * go, while list numbers, code and raised digits stay. A formula with no simple plain form, such
 * as the fraction, keeps its TeX.
 */
import { expect, test } from 'vitest';
import { readableText } from './readable-text.ts';

test.each([
  ['甲方应在收到通知后**十五日内**支付，见 `付款.xlsx`', '甲方应在收到通知后十五日内支付，见 付款.xlsx'],
  ['违约金[明显超过](https://law.example/585)司法解释规定的幅度', '违约金明显超过司法解释规定的幅度'],
  ['## 结论\n\n> 先看*数据*', '结论 先看数据'],
  ['| 项目 | 金额 |\n| --- | ---: |\n| 定金 | **24,250** |', '项目 金额 定金 24,250'],
  ['3. 先签字\n4. 再付款\n   - 附收据', '3. 先签字 4. 再付款 附收据'],
  ['```python\ndef f(**options):  # 说明\n```', 'def f(**options): # 说明'],
  [
    '$\\text{违约金} = 100{,}000 \\times 0.05\\% = 50$ 元\n\n$$\nx \\approx \\frac{1}{3}\n$$',
    '违约金 = 100,000 × 0.05% = 50 元 x ≈ \\frac{1}{3}',
  ],
  ['2 ** 3 等于 8，snake_case_name，C# 语言', '2 ** 3 等于 8，snake_case_name，C# 语言'],
  ['第一行\n第二行<br>第三行，![图](a.png)', '第一行 第二行 第三行，图'],
  ['10<sup>-3</sup> mol，log<sub>2</sub>8，增长5[^1]', '10⁻³ mol，log₂8，增长5¹'],
])('%j reads as %j', (source, expected) => {
  // Whitespace is collapsed first, so these cases don't pin down line breaks or indentation.
  expect(readableText(source).replace(/\s+/g, ' ').trim()).toBe(expected);
});
