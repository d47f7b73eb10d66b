/** Everything that hides text or changes its order, except in line breaks and inside an emoji, and the joiners in Persian and Indian words. */
const HIDDEN =
  /(?!\r\n|[\t\n]|(?<=\p{ExtPict})\uFE0F|\uFE0F\u20E3|(?<=[\p{ExtPict}\p{EMod}\uFE0F])\u200D(?=\p{ExtPict})|(?<=[\u0904-\u0DFF\u0600-\u077F])[\u200C\u200D](?=[\u0904-\u0DFF\u0600-\u077F]))[\p{Cc}\p{Cf}\p{DI}\u2028\u2029\u2800]/gu;

/** Makes invisible characters visible, so that a text can't pass for another one: "报告[U+202E]fdp.exe". */
export function visibleText(text: string): string {
  return text.replace(HIDDEN, (mark) => `[U+${mark.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}]`);
}

/** Tag characters. In a flag such as Scotland's, they spell the code of the region. */
const TAGS = /(\u{1F3F4}[\u{E0030}-\u{E0039}\u{E0061}-\u{E007A}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]/gu;

/** Removes the tag characters, which no screen shows. A pasted prompt could carry an order in them that a model reads. */
export function withoutTagCharacters(text: string): string {
  return text.replace(TAGS, (_, flag: string | undefined) => flag ?? '');
}
