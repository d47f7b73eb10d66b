export const pointsToPixels = (points: number) => Math.max(0, Math.round((points * 400) / 3) / 100) || 0;

/** A little wider than in a spreadsheet program, to make room for the preview's cell padding. */
export const charactersToPixels = (width: number) => (width > 0 ? Math.round(Math.min(width, 255) * 8 + 8) : 0);
