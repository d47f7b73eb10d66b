/** The engine's factors for these are right. */
const UNIT =
  '"(?:[ckm]?m|[km]?g|m?l|m3|in|ft|yd|n?mi|lbm|ozm?|gal|lt|pt|qt|cup|[CFK]|day|hr|mn|min|s|sec|kn|m/s|km/h|mph)"';

/** For some dates, units or numbers, the engine's results aren't those of other programs. Its name is the first group. */
export const UNCERTAIN = new RegExp(
  String.raw`\b(ACCRINT|BESSEL[IJ]|CONVERT(?!\([^"]*,\s*${UNIT}\s*,\s*${UNIT}\s*\))|ODD[FL](?:PRICE|YIELD))\(`,
  'i',
);
