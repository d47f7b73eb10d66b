import { DateSystem } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { toGridHtml, withFormat } from './grid-text.ts';
import { readEntry } from './read-entry.ts';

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
  ['0.00', '3元', undefined],
  ['[>=10000]0\\.0,"万";0', '20.5万', undefined],
  ['General', '1/3/2026', { v: 46_025, pattern: 'm/d/yyyy' }],
  ['General', '12-30-26', { v: 46_386, pattern: 'mm-dd-yyyy' }],
  ['#,##0.00', '1/3/2026', { v: 46_025, pattern: 'm/d/yyyy' }],
  ['m/d/yyyy', '1/3/2026 12:00', { v: 46_025.5 }],
  ['dd/mm/yyyy', '1/3/2026', { v: 46_082 }],
  ['General', '1.3.2026', { v: 46_082, pattern: 'd.m.yyyy' }],
  ['General', '2,5%', { v: 0.025, pattern: '0.00%' }],
  ['General', '1,5e3', { v: 1500, pattern: '0.00E+00' }],
  ['General', '￥1,234', { v: 1234, pattern: '¥#,##0' }],
  ['#,##0.00 "€"', '2,500', { v: 2500 }],
  ['0%', '13', { v: 0.13 }],
  ['0%', '0.13', { v: 0.13 }],
  ['[h]:mm', '170:30', { v: 7.104_166_666_666_67 }],
  ['General', '24:30:15', { v: 1.021_006_944_444_44, pattern: '[h]:mm:ss' }],
  ['General', '-1234.5600000000002', { v: -1234.56, pattern: '' }],
  ['#,##0.00', '1234.5600000000002', { v: 1234.56 }],
  ['General', '6225881234567891', { v: '6225881234567891' }],
  ['@', '1/3/2026', { v: '1/3/2026' }],
  ['#,##0.00', '5%', { v: 0.05, pattern: '0%' }],
  ['"￥"#,##0.00', '¥5', { v: 5 }],
  ['[$¥-804]#,##0.00', '￥5', { v: 5 }],
  ['[$¥-804]#,##0.00', '$5', { v: 5, pattern: '$#,##0' }],
  ['h:mm', '170:30', { v: 7.104_166_666_666_67 }],
])('in a cell with the format %s, %s is %o', (format, text, number) => {
  const cell = { format, value: 45_000, dateSystem: DateSystem.Date1900 };
  expect(readEntry(text, cell)).toEqual(number);
});

test('of cells with a format, texts stay texts, numbers are whole, and dates keep their day', () => {
  const styles = String.raw`<style>.xl1 {color:black; mso-number-format:"\@";} .xl2 {mso-number-format:"m\/d\/yyyy";} .xl3 {mso-number-format:"dd\/mm\/yyyy";}</style>`;
  const row = (id: string, date: string) =>
    `${styles}<td class=xl1>${id}</td><td class="xl2"><b>${date}</b></td><td class=xl3>03/01/2026</td><td>12</td>`;
  expect(toGridHtml(row('0012', '1/3/2026'))).toBe(row(withFormat('@', '0012'), '2026/1/3'));
  expect(toGridHtml(`<td style="mso-number-format:'\\@'">1-2</td>`)).toContain(withFormat('@', '1-2'));
  const number = '<td sdval="1234567" sdnum="2052;0;#,##0,">1,235</td>';
  expect(toGridHtml(number)).toBe(number.replace('1,235', withFormat('#,##0,', '1234567')));
  for (const cell of ['<td>1/3/2026</td>', '<td sdval="1" sdnum="1033;0;BOOLEAN">TRUE</td>']) {
    expect(toGridHtml(cell)).toBe(cell);
  }
});
