import { numfmt } from '@univerjs/presets';

const LANGUAGE_CODES = 0x10000;

/**
 * As in other spreadsheet programs, the mark of a language in a format changes only names. The grid would show 1234 as
 * "1.234 €" in `#,##0 [$€-407]`.
 */
for (let code = 0; code < LANGUAGE_CODES; code += 1) {
  const locale = numfmt.getLocale(code);
  if (locale) Object.assign(locale, { group: ',', decimal: '.' });
}
