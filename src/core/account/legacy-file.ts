import { rm } from 'node:fs/promises';
import { readTextFile } from '#core/base';
import { parseJson } from '#shared/lib/json';
import type { Platform } from '#shell';

/** Reads an encrypted file from an earlier version and deletes it, even if it can't be read. */
export async function consumeLegacyFile<T>(
  path: string,
  platform: Pick<Platform, 'unprotect'>,
  parse: (value: unknown) => T | undefined,
): Promise<T | undefined> {
  try {
    const sealed = await readTextFile(path);
    const value = sealed === undefined ? undefined : parseJson(await platform.unprotect(sealed));
    return value === undefined ? undefined : parse(value);
  } finally {
    await rm(path, { force: true }).catch(() => undefined);
  }
}
