/** The digits of Excel's `[DBNum1]` and `[DBNum2]`, which is for amounts on cheques and invoices. */
const STYLES = {
  1: { digits: '〇一二三四五六七八九', units: ['', '十', '百', '千'] },
  2: { digits: '零壹贰叁肆伍陆柒捌玖', units: ['', '拾', '佰', '仟'] },
};
const GROUPS = ['', '万', '亿', '兆'];
const LARGEST_LENGTH = 16;

export type NumeralStyle = keyof typeof STYLES;

/** Writes each number in the text in Chinese. A date has its year digit by digit, and its 10 is 十 instead of 一十. */
export function toChineseNumerals(text: string, style: NumeralStyle, isDate: boolean): string {
  return text.replace(/(\d+)(?:\.(\d+))?/g, (number, whole: string, decimals?: string) => {
    const digits = (part: string) => part.replace(/\d/g, (digit) => STYLES[style].digits[Number(digit)]!);
    if (whole.length > LARGEST_LENGTH || (isDate && whole.length === 4)) return digits(number);
    const read = readWhole(whole, style);
    const isTeen = isDate && /^0*1\d$/.test(whole);
    return (isTeen ? read.slice(1) : read) + (decimals ? `.${digits(decimals)}` : '');
  });
}

function readWhole(number: string, style: NumeralStyle): string {
  const { digits, units } = STYLES[style];
  let text = '';
  let skipsZero = false;
  for (const [index, digit] of [...number].entries()) {
    const place = number.length - 1 - index;
    if (digit === '0') skipsZero = true;
    else {
      if (skipsZero && text) text += digits[0];
      skipsZero = false;
      text += digits[Number(digit)]! + units[place % 4];
    }
    const group = number.slice(Math.max(0, index - 3), index + 1);
    if (place % 4 === 0 && Number(group) > 0) text += GROUPS[place / 4];
  }
  return text || digits[0]!;
}
