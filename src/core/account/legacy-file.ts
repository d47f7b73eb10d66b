import { rm } from 'node:fs/promises';
import { readTextFile } from '#core/base';
import type { Platform } from '#shell';
import { parseJson } from './parse-json.ts';

/** Reads an encrypted file from an earlier version and deletes it, even if it can't be read. */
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
