import { rm } from 'node:fs/promises';
import { readTextFile } from '#core/base';
import type { Platform } from '#shell';
import { parseJson } from './parse-json.ts';

/** Takes over what an earlier version kept in a sealed file. The file is gone afterwards, readable or not. */
export async function takeLegacyFile<T>(
  path: string,
  platform: Pick<Platform, 'unprotect'>,
  parse: (value: unknown) => T | undefined,
): Promise<T | undefined> {
  try {
    const sealed = await readTextFile(path);
    return sealed === undefined ? undefined : parseJson(await platform.unprotect(sealed), parse);
  } finally {
    await rm(path, { force: true }).catch(() => undefined);
  }
}
