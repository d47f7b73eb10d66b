import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson } from '#shared/lib/json';
import type { ServiceAddresses } from './service-addresses.ts';

/** Throws an error that names the first entry that is missing or wrong. */
export async function readServiceAddresses(resourcesDir: string): Promise<ServiceAddresses> {
  const file = join(resourcesDir, 'services.json');
  // The decoder drops the byte-order mark that Windows editors write.
  const content = parseJson(new TextDecoder().decode(await readFile(file)));
  if (content === undefined) throw new Error(`${file} is not valid JSON`);
  // The schemas would delay the window, which opens before they are needed.
  const { services } = await import('./service-addresses.ts');
  const { data, error } = services.safeParse(content);
  if (data) return data;
  throw new Error(`${file}: "${error!.issues[0]!.path.join('.')}" is missing or not valid`);
}
