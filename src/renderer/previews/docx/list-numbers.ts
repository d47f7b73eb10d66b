const signsFrom = (first: string, count: number) =>
  Array.from({ length: count }, (_, index) => `'${String.fromCodePoint(first.codePointAt(0)! + index)}'`).join(' ');

const FORMATS: Record<string, string> = {
  decimalEnclosedCircle: `fixed; symbols: ${signsFrom('①', 20)}`,
  decimalEnclosedCircleChinese: `fixed; symbols: ${signsFrom('①', 20)}`,
  decimalEnclosedParen: `fixed; symbols: ${signsFrom('⑴', 20)}`,
  decimalEnclosedFullstop: `fixed; symbols: ${signsFrom('⒈', 20)}`,
  ideographEnclosedCircle: `fixed; symbols: ${signsFrom('㊀', 10)}`,
  decimalFullWidth: `numeric; symbols: ${signsFrom('０', 10)}`,
  decimalFullWidth2: `numeric; symbols: ${signsFrom('０', 10)}`,
};

/** For the kinds of list numbers that browsers lack, the renderer uses the names that they have in the file. */
export const LIST_NUMBERS = Object.entries(FORMATS)
  .map(([name, system]) => `@counter-style ${name} { system: ${system}; }`)
  .join('\n');
