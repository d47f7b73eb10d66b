/** Returns a text for comparisons without regard to case. Names from a Mac have accents and syllables as separate signs. */
export const searchText = (text: string): string => text.normalize().toLowerCase();
