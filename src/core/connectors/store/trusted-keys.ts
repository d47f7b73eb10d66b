import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Returns the keys that came with the installation, unchecked. */
export function readTrustedKeys(resourcesDir: string): unknown {
  return tryReadJson(join(resourcesDir, 'connector-host', 'trusted-keys.json'));
}

/** Returns undefined for a file that is missing, larger than `maxBytes` or not JSON. */
export function tryReadJson(file: string, maxBytes = Infinity): unknown {
  try {
    const bytes = readFileSync(file);
    // The decoder drops the byte-order mark that Windows editors write.
    return bytes.length > maxBytes ? undefined : JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return undefined;
  }
}
