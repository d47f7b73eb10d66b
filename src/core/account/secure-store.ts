import { parseJson } from '#shared/lib/json';
import type { Platform } from '#shell';
import { FileStore } from './file-store.ts';
import { RegistryStore } from './registry-store.ts';
import type { SecretBackend } from './secret-backend.ts';

/** The encrypted payload. It includes its service and account, so a copy stored under another key is ignored. */
interface Envelope {
  s: string;
  a: string;
  v: string;
}

/** Stores secrets encrypted by the operating system. */
export class SecureStore {
  readonly #platform: Pick<Platform, 'protect' | 'unprotect'>;
  readonly #backend: SecretBackend;

  constructor(platform: Pick<Platform, 'protect' | 'unprotect' | 'registry'>, dataDir: string) {
    this.#platform = platform;
    this.#backend = platform.registry ? new RegistryStore(platform.registry) : new FileStore(dataDir);
  }

  /** Returns null if the secret is missing or unreadable. */
  async get(service: string, account: string): Promise<string | null> {
    return this.read(service, account).catch(() => null);
  }

  /** Returns null if the secret is missing. Throws if it can't be read right now. */
  async read(service: string, account: string): Promise<string | null> {
    const sealed = await this.#backend.get(service, account);
    if (!sealed) return null;
    const envelope = parseJson(await this.#platform.unprotect(sealed)) as Partial<Envelope> | undefined;
    return envelope?.s === service && envelope.a === account && typeof envelope.v === 'string' ? envelope.v : null;
  }

  async set(service: string, account: string, secret: string): Promise<void> {
    const envelope: Envelope = { s: service, a: account, v: secret };
    await this.#backend.set(service, account, await this.#encrypt(JSON.stringify(envelope)));
  }

  async remove(service: string, account: string): Promise<void> {
    await this.#backend.remove(service, account);
  }

  async removeService(service: string): Promise<void> {
    await this.#backend.removeService(service);
  }

  async #encrypt(text: string): Promise<string> {
    try {
      return await this.#platform.protect(text);
    } catch (error) {
      throw new Error('当前环境不支持安全存储（系统加密服务不可用）', { cause: error });
    }
  }
}

/** Opens the secrets of one user. On every platform they are files in the user's folder, and are deleted with it. */
export function openUserStore({ protect, unprotect }: Pick<Platform, 'protect' | 'unprotect'>, userRoot: string) {
  return new SecureStore({ protect, unprotect }, userRoot);
}
