/*
 * Parses Semantic Versioning text, puts versions in order and tests a host version against a
 * range. It all rests on `parse`, which refuses malformed text, so a range with a broken clause
 * throws instead of counting as unmet. Build metadata may be present but has no effect on the
 * order.
 */
import { refuse } from '../errors.ts';

const NUMBER = '(0|[1-9]\\d*)';
const IDENTIFIERS = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
const VERSION = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${IDENTIFIERS}))?(?:\\+${IDENTIFIERS})?$`);
const MAX_LENGTH = 128;

/**
 * `1.2.3-beta.4+x` gives the core [1, 2, 3] and the pre-release ["beta", "4"].
 */
function parse(value: unknown): { core: number[]; preRelease: string[] } {
  const match = typeof value === 'string' && value.length <= MAX_LENGTH ? VERSION.exec(value) : null;
  const core = match?.slice(1, 4).map(Number);
  const preRelease = match?.[4]?.split('.') ?? [];
  // Without a match `core` is undefined, which also ends here. The pattern lets `-01` through, so
  // leading zeros in numeric identifiers are caught separately.
  if (!core?.every(Number.isSafeInteger) || preRelease.some((part) => /^0\d+$/.test(part))) {
    refuse('连接器版本不是合法 SemVer');
  }
  return { core, preRelease };
}

export function semver(value: unknown): string {
  parse(value);
  return value as string;
}

/** Returns -1, 0 or 1 by the precedence of Semantic Versioning. */
export function comparePackageV2Versions(left: string, right: string): number {
  const [a, b] = [parse(left), parse(right)];
  for (const [index, number] of a.core.entries()) {
    if (number !== b.core[index]) return Math.sign(number - b.core[index]!);
  }
  // A release ranks above its pre-releases: for `1.0.0` and `1.0.0-rc` the lengths are 0 and 1,
  // which gives 1.
  if (a.preRelease.length === 0 || b.preRelease.length === 0) {
    return Math.sign(b.preRelease.length - a.preRelease.length);
  }
  for (const [index, part] of a.preRelease.entries()) {
    const other = b.preRelease[index];
    if (other === undefined) return 1;
    if (part !== other) return compareIdentifiers(part, other);
  }
  // All parts on the left were equal, so a longer right side ranks higher: `rc` comes before
  // `rc.1`.
  return a.preRelease.length === b.preRelease.length ? 0 : -1;
}

/** Numeric identifiers have no size limit, so they are compared as text. */
function compareIdentifiers(a: string, b: string): number {
  const [isNumberA, isNumberB] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  if (isNumberA !== isNumberB) return isNumberA ? -1 : 1;
  // Leading zeros are excluded, so more digits mean a larger number: 9 comes before 10.
  if (isNumberA && a.length !== b.length) return Math.sign(a.length - b.length);
  return a < b ? -1 : 1;
}

/** Whether the host's API version satisfies every clause of a range such as ">=1.2.0 <2.0.0". */
export function packageV2HostCompatible(range: unknown, hostVersion: string): boolean {
  semver(hostVersion);
  if (typeof range !== 'string' || range.length > MAX_LENGTH || !range.trim()) refuse('连接器宿主 API 范围无效');
  const verdicts = range
    .trim()
    .split(/\s+/)
    .map((clause) => {
      // The pattern also matches nothing, so `exec` can't return null here. A space after an
      // operator leaves an empty version, which is refused.
      const operator = /^(?:[<>]=?|=)?/.exec(clause)![0];
      const order = comparePackageV2Versions(hostVersion, clause.slice(operator.length));
      // The order -1, 0 or 1 picks "<", "=" or ">", which the operator must contain. Host 2.0.0
      // against `>=1.2.0` gives 1, so ">" is found. A clause without an operator means equality.
      return (operator || '=').includes('<=>'[order + 1]!);
    });
  return verdicts.every(Boolean);
}
