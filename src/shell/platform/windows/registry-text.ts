// `reg query` prints in the console's code page, which loses or garbles other characters. `reg export` writes UTF-16.
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { REGISTRY_TIMEOUT_MS, runRegistryTool } from './registry.ts';

const exportFile = () => join(tmpdir(), `pelvodevu-${randomUUID()}.reg`);

/** Reads a text value that may contain any character. Returns undefined if it is missing or unreadable. */
export async function readRegistryText(key: string, name: string): Promise<string | undefined> {
  const file = exportFile();
  try {
    await runRegistryTool(['export', key, file, '/y']);
    return parseExportedText(await readFile(file, 'utf16le'), name);
  } catch {
    return undefined;
  } finally {
    await rm(file, { force: true, maxRetries: 3 }).catch(() => undefined);
  }
}

export function readRegistryTextSync(key: string, name: string): string | undefined {
  const file = exportFile();
  try {
    const options = { timeout: REGISTRY_TIMEOUT_MS, windowsHide: true, stdio: 'ignore' } as const;
    execFileSync('reg.exe', ['export', key, file, '/y'], options);
    return parseExportedText(readFileSync(file, 'utf16le'), name);
  } catch {
    return undefined;
  } finally {
    try {
      rmSync(file, { force: true });
    } catch {
      // A virus scanner may still hold the file.
    }
  }
}

/** Finds a text value of the exported key itself, ignoring its subkeys. Names are case-insensitive. */
export function parseExportedText(exported: string, name: string): string | undefined {
  const [, ownValues = ''] = exported.split(/^\[.*\]\r?$/m);
  const start = `"${name}"=`.toLowerCase();
  const lines = ownValues.replaceAll(/,\\\r?\n */g, ',').split(/\r?\n/);
  const value = lines.find((line) => line.toLowerCase().startsWith(start))?.slice(start.length) ?? '';
  if (value.startsWith('"')) return value.slice(1, -1).replaceAll(/\\(.)/g, '$1');
  // Text with variables is exported as the bytes of a null-terminated string.
  const bytes = /^hex\([12]\):(.*)$/.exec(value)?.[1];
  if (bytes === undefined) return undefined;
  return Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').split('\0')[0];
}
