import { DateSystem } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { toGridHtml } from './grid-text.ts';
import { parseTypedNumber } from './parse-typed-number.ts';

test.each([
  ['yyyy"年"m"月"d"日"', '2024年3月2日', { v: 45_353 }],
  ['General', '2024年3月2日', { v: 45_353, pattern: 'yyyy"年"m"月"d"日"' }],
  ['m"月"d"日"', '3月2日', { v: 44_987 }],
  ['yyyy/m/d h:mm', '2024-3-2 12:00', { v: 45_353.5 }],
  ['"￥"#,##0.00', '¥1,500.5', { v: 1500.5 }],
  ['0"kg"', '15 kg', { v: 15 }],
  ['0\\.0,"万"', '20.5万', { v: 205_000 }],
  ['#,##0.00_);(#,##0.00)', '(1,500.00)', { v: -1500 }],
  ['0\\.0,"万"', '205000', { v: 205_000 }],
  ['#,##0,', '5000', { v: 5000 }],
  ['"¥"0.0,"千"', '¥5000', { v: 5000 }],
  ['0"万元"', '500元', undefined],
  ['0"万元"', '500万元', { v: 500 }],
  ['"第"0"名"', '3名', { v: 3 }],
  ['0.00 元/个', '5 元/个', undefined],
  ['0%', '35%', { v: 0.35 }],
  ['General', '3月', undefined],
  ['General', '2024年2月31日', undefined],
  ['0.00', '1-2', undefined],
  ['0.00', '3元', undefined],
  ['[>=10000]0\\.0,"万";0', '20.5万', undefined],
  ['General', '1/3/2026', { v: 46_025, pattern: 'm/d/yyyy' }],
  ['General', '12-30-26', { v: 46_386, pattern: 'mm-dd-yyyy' }],
  ['#,##0.00', '1/3/2026', { v: 46_025, pattern: 'm/d/yyyy' }],
  ['m/d/yyyy', '1/3/2026 12:00', { v: 46_025.5 }],
  ['dd/mm/yyyy', '1/3/2026', { v: 46_082 }],
  ['General', '1.3.2026', undefined],
  ['General', '2,5%', { v: 0.025, pattern: '0.00%' }],
  ['General', '1,5e3', { v: 1500, pattern: '0.00E+00' }],
  ['General', '￥1,234', { v: 1234, pattern: '¥#,##0' }],
  ['#,##0.00 "€"', '2,500', { v: 2500 }],
])('in a cell with the format %s, %s is %o', (format, text, number) => {
  const cell = { format, value: 45_000, dateSystem: DateSystem.Date1900 };
  expect(parseTypedNumber(text, cell)).toEqual(number);
});

test.each([
  ['1/3/2026', '2026/1/3'],
  [
    '<table><tr><td class="a">1/3/2026</td><td>12/30/2026 8:00</td><td>2,5%</td></tr></table>',
    '<table><tr><td class="a">2026/1/3</td><td>2026/12/30 8:00</td><td>2.5%</td></tr></table>',
  ],
  ['<td>1.3.2026</td><td>2,500</td><td>13/1/2026</td>', '<td>1.3.2026</td><td>2,500</td><td>13/1/2026</td>'],
  ['<td>12-34-56</td><td>02-30-2045</td><td>￥100起</td>', '<td>12-34-56</td><td>02-30-2045</td><td>￥100起</td>'],
  ['<td>1/3/2026 会议</td>', '<td>1/3/2026 会议</td>'],
  ['\t1/3/2026', '\t1/3/2026'],
])('of what is pasted, %s is read as %s', (html, readable) => {
  expect(toGridHtml(html, () => false)).toBe(readable);
});

test('a pasted date of a cell that shows the day first keeps its meaning', () => {
  const style = String.raw`<style>.xl1 {color:black; mso-number-format:"dd\/mm\/yyyy";} .xl2 {mso-number-format:"m\/d\/yyyy";}</style>`;
  const row = (...cells: string[]) => `${style}<td class=xl1>${cells[0]}</td><td class="xl2">${cells[1]}</td>`;
  expect(toGridHtml(row('03/01/2026', '1/3/2026'), () => false)).toBe(row('03/01/2026', '2026/1/3'));
});

test('what is pasted into a text cell stays as it is', () => {
  const table = (id: string, date: string) =>
    `<table><tr><th>日期</th><th><b>编号</b></th></tr><tr><td>${date}</td><td><span>${id}</span></td></tr></table>`;
  const isText = (row: number, column: number) => row === 1 && column === 1;
  expect(toGridHtml(table('01-02-03', '1/3/2026'), isText)).toBe(table('01-02-03', '2026/1/3'));
  expect(toGridHtml('<p>01-02-03</p>', () => true)).toBe('<p>01-02-03</p>');
});
