import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readTextFile } from '#core/base';
import { normalizeReqName, parseRequirements, requirementName } from './scan.ts';

/** Returns the normalized names of the Python packages in these folders. */
export async function installedPythonPackages(sitePackages: string[]): Promise<ReadonlySet<string>> {
  const entries = await Promise.all(sitePackages.map((folder) => readdir(folder).catch(() => [])));
  const names = entries.flat().flatMap((entry) => /^(.+?)-[^-]+\.(?:dist|egg)-info$/.exec(entry)?.[1] ?? []);
  return new Set(names.map(normalizeReqName));
}

/**
 * Returns the packages that a skill asks for and that aren't installed. Only built-in skills get theirs installed. A
 * requirement with a condition may not be for this computer.
 */
export async function missingPythonPackages(skillDir: string, installed: ReadonlySet<string>): Promise<string[]> {
  const text = await readTextFile(join(skillDir, 'requirements.txt')).catch(() => undefined);
  const wanted = parseRequirements(text ?? '').filter((line) => !line.includes(';'));
  const names = new Set(wanted.map(requirementName));
  return [...names].filter((name) => !installed.has(normalizeReqName(name)));
}
