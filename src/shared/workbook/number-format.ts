import SSF from 'ssf';
import { serialToUtcDate } from './dates.ts';

/** Built-in formats that depend on the language, as a Chinese spreadsheet program shows them. */
const LOCAL_FORMATS: [ids: number[], format: string][] = [
  [[5], '"¥"#,##0;"¥"\\-#,##0'],
  [[6], '"¥"#,##0;[Red]"¥"\\-#,##0'],
  [[7], '"¥"#,##0.00;"¥"\\-#,##0.00'],
  [[8], '"¥"#,##0.00;[Red]"¥"\\-#,##0.00'],
  [[14], 'yyyy/m/d'],
  [[22], 'yyyy/m/d h:mm'],
  [[27, 36, 50, 52, 57], 'yyyy"年"m"月"'],
  [[28, 29, 51, 53, 54, 58], 'm"月"d"日"'],
  [[30], 'm-d-yy'],
  [[31], 'yyyy"年"m"月"d"日"'],
  [[32, 34, 55], 'h"时"mm"分"'],
  [[33, 35, 56], 'h"时"mm"分"ss"秒"'],
  [[41, 42], '#,##0'],
  [[43, 44], '#,##0.00'],
];

export function builtInNumberFormat(id: number): string | undefined {
  return LOCAL_FORMATS.find(([ids]) => ids.includes(id))?.[1] ?? SSF.get_table()[id];
}

export function isDateFormat(format: string | undefined): boolean {
  return format !== undefined && SSF.is_date(format);
}

/** The library rejects currency signs, Chinese characters and the dots of a date unless they are quoted. */
function quoteLiterals(format: string): string {
  const isDate = isDateFormat(format);
  return format.replace(/"[^"]*"|\[[^\]]*\]|[_*].|\\?([^ -~])|\\.|(\.)(?!0)/g, (token, sign?: string, dot?: string) =>
    sign ? `"${sign}"` : dot && isDate ? '"."' : token,
  );
}

export function safeNumberFormat(format: string, value: number, date1904: boolean): string {
  const attempt = (code: string) => {
    try {
      return SSF.format(code, value, { date1904 });
    } catch {
      return undefined;
    }
  };
  return (
    attempt(format) ??
    attempt(quoteLiterals(format)) ??
    (isDateFormat(format)
      ? serialToUtcDate(value, date1904).toLocaleString(undefined, { timeZone: 'UTC' })
      : String(value))
  );
}
