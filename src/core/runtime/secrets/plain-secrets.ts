import { join } from 'node:path';
import { readTextFile } from '#core/base';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

/** Secrets that older versions kept in the settings files. */
export interface PlainSecrets {
  proxyKey?: string;
  localAuth?: unknown;
}

/** Call before the settings are loaded, which removes the secrets from their files. */
export async function readPlainSecrets(dataDir: string): Promise<PlainSecrets> {
  // Loading the settings reports a file that can't be read.
  const read = async (name: string) =>
    fieldsOf(parseJson((await readTextFile(join(dataDir, name)).catch(() => undefined)) ?? '{}'));
  const [{ proxyKey }, { localAuth }] = await Promise.all([read('model-proxy.json'), read('cloud-relay.json')]);
  return { proxyKey: textOf(proxyKey), localAuth };
}
