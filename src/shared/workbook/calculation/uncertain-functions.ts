/** The engine's factors for these are right. */
const UNIT = '"(?:[ckm]?m|[km]?g|m?l|in|ft|yd|mi|lbm|gal|[CFK]|day|hr|mn|sec)"';

/** For some dates, units or numbers, the engine's results aren't those of other programs. Its name is the first group. */
export const UNCERTAIN = new RegExp(
  String.raw`\b(ACCRINT|BESSEL[IJ]|CONVERT(?!\([^"]*,\s*${UNIT}\s*,\s*${UNIT}\s*\))|ODD[FL](?:PRICE|YIELD))\(`,
  'i',
);
