/** Everything that hides text or changes its order, except in line breaks and inside an emoji. */
const HIDDEN =
  /(?!\r\n|[\t\n]|(?<=\p{ExtPict})\uFE0F|\uFE0F\u20E3|(?<=[\p{ExtPict}\p{EMod}\uFE0F])\u200D(?=\p{ExtPict}))[\p{Cc}\p{Cf}\p{DI}\u2028\u2029\u2800]/gu;

/** Makes invisible characters visible, so that a text can't pass for another one: "报告[U+202E]fdp.exe". */
export function visibleText(text: string): string {
  return text.replace(HIDDEN, (mark) => `[U+${mark.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}]`);
}
