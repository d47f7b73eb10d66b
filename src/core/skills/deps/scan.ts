import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readTextFile } from '#core/base';
import { exists } from '../folders.ts';
import { sha256 } from '../packs/digests.ts';

const REQ_NAME_RE = /^([A-Za-z\d][\w.-]*)/;
/** Name, extras, versions and marker. Options, paths and addresses could make pip fetch from anywhere. */
const REQUIREMENT =
  /^[A-Za-z\d][\w.-]*\s*(?:\[[\w.,\s-]*\]\s*)?(?:\(?\s*[<>=!~][\w.*+!<>=~,\s-]*\)?\s*)?(?:;[\w.*+!<>=~'"()\s-]*)?$/;
/** pip reads such a name as a file, and a word that begins with "-" as an option. */
const NOT_A_REQUIREMENT = /^[\w.-]*\.(?:whl|zip|tar|gz|tgz|bz2|tbz|xz|txz|tlz|lz|lzma)(?![\w.-])|\s-/i;

export interface SkillDepsScan {
  slug: string;
  dir: string;
  /** `lockHash` is of "package.json" if there is no lock file. */
  node?: { hasLock: boolean; lockHash: string };
  python?: { lines: string[]; reqHash: string };
}

export interface UnionRequirements {
  lines: string[];
  unionHash: string;
  conflicts: string[];
}

/** Returns null if the skill declares no dependencies. */
export async function scanSkillDeps(slug: string, dir: string): Promise<SkillDepsScan | null> {
  const scan: SkillDepsScan = { slug, dir };
  if (await exists(join(dir, 'package.json'))) {
    const hasLock = await exists(join(dir, 'package-lock.json'));
    scan.node = {
      hasLock,
      lockHash: sha256(await readFile(join(dir, hasLock ? 'package-lock.json' : 'package.json'))),
    };
  }
  const lines = parseRequirements((await readTextFile(join(dir, 'requirements.txt'))) ?? '');
  if (lines.length > 0) scan.python = { lines, reqHash: sha256(lines.join('\n')) };
  return scan.node || scan.python ? scan : null;
}

export function parseRequirements(text: string): string[] {
  return text
    .replace(/\\\r?\n/g, '')
    .split(/[\r\n]+/)
    .map((line) =>
      line
        .replace(/(?:^|\s)#.*|\s--hash[=\s]\S+/g, '')
        .replace(/\s+/g, ' ')
        .trim(),
    )
    .filter((line) => REQUIREMENT.test(line) && !NOT_A_REQUIREMENT.test(line));
}

/** The first line for a package wins. */
export function buildUnionRequirements(scans: SkillDepsScan[]): UnionRequirements {
  const winners = new Map<string, { line: string; slug: string }>();
  const conflicts: string[] = [];
  for (const { slug, python } of scans) {
    for (const line of python?.lines ?? []) {
      const name = normalizeReqName(requirementName(line));
      if (!name) continue;
      const winner = winners.get(name);
      if (!winner) winners.set(name, { line, slug });
      else if (winner.line !== line)
        conflicts.push(`${name}: "${winner.line}"（${winner.slug}） vs "${line}"（${slug}）——保留前者`);
    }
  }
  const lines = [...winners]
    .sort(([a], [b]) => Number(b === 'requests') - Number(a === 'requests') || a.localeCompare(b))
    .map(([, { line }]) => line);
  return { lines, unionHash: sha256(lines.join('\n')), conflicts };
}

export function requirementName(line: string): string {
  return REQ_NAME_RE.exec(line)?.[1] ?? '';
}

/** The same package may be written in several ways. */
export function normalizeReqName(name: string): string {
  return name.toLowerCase().replace(/[-_.]+/g, '-');
}
