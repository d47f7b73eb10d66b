import { toChineseNumerals } from '#shared/workbook/chinese-numerals';

const signsFrom = (first: string, count: number) =>
  Array.from({ length: count }, (_, index) => String.fromCodePoint(first.codePointAt(0)! + index));

const ENCLOSED = signsFrom('①', 20);
/** The signs of the first numbers. */
const SIGNS: Record<string, string[]> = {
  decimalEnclosedCircle: ENCLOSED,
  decimalEnclosedCircleChinese: ENCLOSED,
  decimalEnclosedParen: signsFrom('⑴', 20),
  decimalEnclosedFullstop: signsFrom('⒈', 20),
  ideographEnclosedCircle: signsFrom('㊀', 10),
  ideographTraditional: [...'甲乙丙丁戊己庚辛壬癸'],
  ideographZodiac: [...'子丑寅卯辰巳午未申酉戌亥'],
  ganada: [...'가나다라마바사아자차카타파하'],
  chosung: [...'ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ'],
  aiueo: [...'アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン'],
  iroha: [...'イロハニホヘトチリヌルヲワカヨタレソツネナラムウヰノオクヤマケフコエテアサキユメミシヱヒモセス'],
};

const CHINESE_DIGITS = [...'〇一二三四五六七八九'];
/** Written digit by digit. */
const DIGITS: Record<string, string[]> = {
  decimalFullWidth: signsFrom('０', 10),
  decimalFullWidth2: signsFrom('０', 10),
  ideographDigital: CHINESE_DIGITS,
  japaneseDigitalTenThousand: CHINESE_DIGITS,
  taiwaneseDigital: CHINESE_DIGITS,
  koreanDigital: [...'영일이삼사오육칠팔구'],
  thaiNumbers: signsFrom('๐', 10),
  hindiNumbers: signsFrom('०', 10),
};

const ROMAN = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 };

function toRoman(value: number): string {
  let rest = value;
  let text = '';
  for (const [letters, worth] of Object.entries(ROMAN)) {
    text += letters.repeat(Math.max(0, Math.floor(rest / worth)));
    rest %= worth;
  }
  return text;
}

/** After "z" come "aa" and "bb". */
const toLetters = (value: number) =>
  value > 0 ? String.fromCharCode(97 + ((value - 1) % 26)).repeat(Math.ceil(value / 26)) : '';

/** Writes the number of a list's item in one of Word's formats. */
export function writeListNumber(value: number, format: string): string {
  const text = String(value);
  if (format === 'none') return '';
  if (format === 'decimalZero') return text.padStart(2, '0');
  if (/^(?:lower|upper)(?:Letter|Roman)$/.test(format)) {
    const letters = format.endsWith('Roman') ? toRoman(value) : toLetters(value);
    return format.startsWith('upper') ? letters.toUpperCase() : letters;
  }
  if (/^(?:chinese|taiwanese|japanese)Counting/.test(format)) return toChineseNumerals(text, 1, true);
  if (format === 'chineseLegalSimplified') return toChineseNumerals(text, 2, false);
  const digits = DIGITS[format];
  return digits ? text.replace(/\d/g, (digit) => digits[Number(digit)]!) : (SIGNS[format]?.[value - 1] ?? text);
}
