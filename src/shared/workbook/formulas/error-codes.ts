/** The parser reports every failure that is not a spreadsheet error under this code. */
export const LIBRARY_GENERIC_ERROR = '#ERROR!';

const EXCEL_ERROR_CODES = new Set(
  '#NULL! #DIV/0! #VALUE! #REF! #NAME? #NUM! #N/A #SPILL! #CALC! #GETTING_DATA #ERROR! #BLOCKED!'.split(' '),
);

export function isExcelErrorCode(value: unknown): boolean {
  return typeof value === 'string' && value.includes('#') && EXCEL_ERROR_CODES.has(value.trim().toUpperCase());
}
