interface OldEncoding {
  /** What `TextDecoder` calls it. */
  label: string;
  /** Its name for the user. Absent if there is no doubt. */
  doubtfulName?: string;
}

/** Much more than a text needs to be recognised. */
const SAMPLE_BYTES = 200_000;
/** With fewer different characters, a Chinese text can look like a Korean one. */
const MIN_SYLLABLES = 20;
const MIN_SHARE = 0.85;

/**
 * Tells in which encoding from before Unicode a text is. Any two bytes make a Chinese character in GB 18030, so others
 * are recognised by what would be rare there.
 */
export function guessOldEncoding(text: Uint8Array): OldEncoding {
  // Cut at a line end, because half a character would rule out the right encoding.
  const bytes = text.length > SAMPLE_BYTES ? text.subarray(0, text.lastIndexOf(0x0a, SAMPLE_BYTES) + 1) : text;
  const chinese = { label: 'gb18030', doubtfulName: 'GBK' };
  const { characters, common, paired, syllables, hanzi } = countPairs(bytes);
  if (characters > 0 && common / characters >= MIN_SHARE) {
    // Korean syllables take the place of the first half of the common characters.
    if (syllables.size < hanzi.size * 0.95) return { label: 'gb18030' };
    return syllables.size >= MIN_SYLLABLES ? { label: 'euc-kr' } : chinese;
  }
  const shareIn = (label: string, wanted: RegExp) => {
    const letters = decodeFully(label, bytes).replace(/[\0-\x7f]/g, '');
    return letters ? (letters.match(wanted)?.length ?? 0) / letters.length : 0;
  };
  const japanese = ['shift_jis', 'euc-jp'].find((label) => shareIn(label, /[\u3040-\u30ff]/g) > 0.2);
  if (japanese) return { label: japanese };
  // Lists of names have many rare characters, and drawn tables many lines. Other encodings would break the pairs.
  if (paired / characters > 0.95) return chinese;
  if (shareIn('windows-1256', /[\u0600-\u06ff]/g) > MIN_SHARE && isInWords(bytes)) {
    return { label: 'windows-1256', doubtfulName: '阿拉伯文（Windows-1256）' };
  }
  if (shareIn('windows-1251', /[а-яё]/gi) > MIN_SHARE && isInWords(bytes)) {
    return { label: 'windows-1251', doubtfulName: '西里尔文（Windows-1251）' };
  }
  if (!isInWords(bytes)) return { label: 'windows-1252', doubtfulName: '西欧（Windows-1252）' };
  return shareIn('big5', /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/g) > 0.98
    ? { label: 'big5', doubtfulName: 'Big5' }
    : chinese;
}

/** Reads the bytes as GBK: which characters are common there, and which would be Korean syllables. */
function countPairs(bytes: Uint8Array) {
  const syllables = new Set<number>();
  const hanzi = new Set<number>();
  let characters = 0;
  let common = 0;
  let paired = 0;
  // A file that is still being written may end in the middle of a character.
  for (let at = 0; at < bytes.length - 1; at += 1) {
    const lead = bytes[at]!;
    if (lead < 0x80) continue;
    const trail = bytes[(at += 1)]!;
    characters += 1;
    if (lead >= 0xa1 && trail >= 0xa1) paired += 1;
    if (trail < 0xa1 || lead < 0xa1 || lead > 0xd7 || (lead > 0xa3 && lead < 0xb0)) continue;
    common += 1;
    if (lead < 0xb0) continue;
    hanzi.add(lead * 256 + trail);
    if (lead <= 0xc8) syllables.add(lead * 256 + trail);
  }
  return { characters, common, paired, syllables, hanzi };
}

/** Accented letters of Latin languages mostly stand alone among plain ones. */
function isInWords(bytes: Uint8Array): boolean {
  let high = 0;
  let joined = 0;
  for (const [index, byte] of bytes.entries()) {
    if (byte < 0x80) continue;
    high += 1;
    if ((bytes[index - 1] ?? 0) >= 0x80 || (bytes[index + 1] ?? 0) >= 0x80) joined += 1;
  }
  return joined > high / 2;
}

function decodeFully(label: string, bytes: Uint8Array): string {
  try {
    return new TextDecoder(label, { fatal: true }).decode(bytes);
  } catch {
    return '';
  }
}
