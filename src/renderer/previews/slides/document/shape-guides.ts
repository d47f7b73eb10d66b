const FORM = /<a:ext cx="(\d+)" cy="(\d+)"\s*\/>\s*<\/a:xfrm>\s*<a:custGeom>[^]*?<\/a:custGeom>/g;
const GUIDE = /<a:gd\b[^>]*>/g;
const PATH = /<a:path\b[^]*?<\/a:path>/g;
/** A coordinate, radius or angle that names a guide. Numbers stay as they are. */
const REFERENCE = /\s(x|y|wR|hR|stAng|swAng)="([^"]*[^"\d.-][^"]*)"/g;

const FULL_TURN = 360 * 60_000;
const radians = (angle: number) => (angle / FULL_TURN) * 2 * Math.PI;
const angleOf = (x: number, y: number) => (Math.atan2(y, x) / (2 * Math.PI)) * FULL_TURN;

const OPERATIONS: Record<string, (x: number, y: number, z: number) => number> = {
  val: (x) => x,
  '*/': (x, y, z) => (x * y) / z,
  '+-': (x, y, z) => x + y - z,
  '+/': (x, y, z) => (x + y) / z,
  '?:': (x, y, z) => (x > 0 ? y : z),
  abs: (x) => Math.abs(x),
  min: (x, y) => Math.min(x, y),
  max: (x, y) => Math.max(x, y),
  pin: (x, y, z) => Math.max(x, Math.min(y, z)),
  mod: (x, y, z) => Math.hypot(x, y, z),
  sqrt: (x) => Math.sqrt(x),
  sin: (x, y) => x * Math.sin(radians(y)),
  cos: (x, y) => x * Math.cos(radians(y)),
  tan: (x, y) => x * Math.tan(radians(y)),
  at2: (x, y) => angleOf(x, y),
  sat2: (x, y, z) => x * Math.sin(Math.atan2(z, y)),
  cat2: (x, y, z) => x * Math.cos(Math.atan2(z, y)),
};

/** Replaces the formulas in the outlines of free shapes by their results, since the renderer reads only numbers. */
export function resolveShapeGuides(xml: string): string {
  if (!xml.includes('<a:gd ')) return xml;
  return xml.replace(FORM, (form, cx: string, cy: string) => {
    if (form.search(REFERENCE) < 0) return form;
    const [width, height] = [Number(cx), Number(cy)];
    const values = evaluateGuides(form, width, height);
    return form.replace(PATH, (path) =>
      path
        .replace(
          REFERENCE,
          (_, attribute: string, name: string) => ` ${attribute}="${values.get(name) ?? (Number(name) || 0)}"`,
        )
        .replace(/<a:path\b(?![^>]*\sw=)/, `$& w="${width}" h="${height}"`),
    );
  });
}

function evaluateGuides(form: string, width: number, height: number): Map<string, number> {
  const values = namedLengths(width, height);
  for (const [guide] of form.matchAll(GUIDE)) {
    const name = /\sname="([^"]*)"/.exec(guide)?.[1];
    const [operation = '', ...terms] = /\sfmla="\s*([^"]*)"/.exec(guide)?.[1]?.split(/\s+/) ?? [];
    const [x = 0, y = 0, z = 0] = terms.map((term) => values.get(term) ?? Number(term));
    if (name) values.set(name, OPERATIONS[operation]?.(x, y, z) ?? 0);
  }
  return values;
}

/** What formulas may refer to without defining it, such as "wd2" for half of the width and "3cd4" for three quarters. */
function namedLengths(w: number, h: number): Map<string, number> {
  const sides = { w, h, ss: Math.min(w, h), ls: Math.max(w, h) };
  const values = new Map(Object.entries({ ...sides, l: 0, t: 0, r: w, b: h, hc: w / 2, vc: h / 2 }));
  for (const divisor of [2, 3, 4, 5, 6, 8, 10, 12, 16, 32]) {
    for (const side of ['w', 'h', 'ss'] as const) values.set(`${side}d${divisor}`, sides[side] / divisor);
  }
  for (const name of ['cd2', 'cd4', '3cd4', 'cd8', '3cd8', '5cd8', '7cd8']) {
    const [count, divisor] = name.split('cd');
    values.set(name, (FULL_TURN * Number(count || 1)) / Number(divisor));
  }
  return values;
}
