/**
 * Returns a text for comparisons without regard to case, and to the width of signs, which Chinese keyboards write wide.
 * Names from a Mac have accents and syllables as separate signs.
 */
export const searchText = (text: string): string => text.normalize('NFKC').toLowerCase();
