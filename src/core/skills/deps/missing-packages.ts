import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readTextFile } from '#core/base';
import { normalizeReqName, parseRequirements, requirementName } from './scan.ts';

/**
 * Returns the Python packages that a skill asks for and that none of these folders has. Only built-in skills get theirs
 * installed. A requirement with a condition may not be for this computer.
 */
export async function missingPythonPackages(skillDir: string, sitePackages: string[]): Promise<string[]> {
  const text = await readTextFile(join(skillDir, 'requirements.txt')).catch(() => undefined);
  const wanted = parseRequirements(text ?? '').filter((line) => !line.includes(';'));
  if (wanted.length === 0) return [];
  const entries = await Promise.all(sitePackages.map((folder) => readdir(folder).catch(() => [])));
  const installed = new Set(
    entries.flat().flatMap((entry) => {
      const name = /^(.+?)-[^-]+\.(?:dist|egg)-info$/.exec(entry)?.[1];
      return name ? [normalizeReqName(name)] : [];
    }),
  );
  const names = new Set(wanted.map(requirementName));
  return [...names].filter((name) => !installed.has(normalizeReqName(name)));
}
