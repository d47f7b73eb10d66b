/*
 * Keeps secrets as text files under `secure-store`, in one folder per service, so that a whole
 * service can be removed by deleting its folder.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readTextFile, writeFileAtomic } from '#core/base';
import type { SecretBackend } from './secret-backend.ts';

/** Stores each secret in its own file. */
export class FileStore implements SecretBackend {
  readonly #root: string;

  constructor(dataDir: string) {
    this.#root = join(dataDir, 'secure-store');
  }

  get(service: string, account: string): Promise<string | undefined> {
    return readTextFile(this.#path(service, account));
  }

  async set(service: string, account: string, sealed: string): Promise<void> {
    // Written atomically, so a reader doesn't find half a secret, and with access for the owner
    // only.
    await writeFileAtomic(this.#path(service, account), sealed, { mode: 0o600 });
  }

  async remove(service: string, account: string): Promise<void> {
    await rm(this.#path(service, account), { force: true }).catch(() => undefined);
  }

  async removeService(service: string): Promise<void> {
    await rm(join(this.#root, service), { recursive: true, force: true }).catch(() => undefined);
  }

  #path(service: string, account: string): string {
    // Encoding keeps slashes and dots in an account name out of the path: `default` becomes
    // `ZGVmYXVsdA.json`.
    return join(this.#root, service, `${Buffer.from(account).toString('base64url')}.json`);
  }
}
