import { BUILD_FLAVOR } from '#core/base';
import type { Platform } from '#shell';
import type { SecretBackend } from './secret-backend.ts';

type Registry = NonNullable<Platform['registry']>;

/** The application's root key. Each service has a subkey under it. */
const ROOT_KEYS = { prod: 'HKCU\\Software\\ZarnDesktop', debug: 'HKCU\\Software\\ZarnDesktopDebug' };

/** Stores each secret in its own registry value. */
export class RegistryStore implements SecretBackend {
  readonly #registry: Registry;

  constructor(registry: Registry) {
    this.#registry = registry;
  }

  async get(service: string, account: string): Promise<string | undefined> {
    return this.#registry.readText(keyOf(service), valueName(account));
  }

  async set(service: string, account: string, sealed: string): Promise<void> {
    this.#registry.writeText(keyOf(service), valueName(account), sealed);
  }

  async remove(service: string, account: string): Promise<void> {
    this.#remove(service, valueName(account));
  }

  async removeService(service: string): Promise<void> {
    this.#remove(service);
  }

  #remove(service: string, name?: string): void {
    try {
      this.#registry.remove(keyOf(service), name);
    } catch {
      // The interface promises not to throw.
    }
  }
}

function keyOf(service: string): string {
  return `${ROOT_KEYS[BUILD_FLAVOR]}\\${service}`;
}

/** Hex-encoded because registry value names are case-insensitive. */
function valueName(account: string): string {
  return Buffer.from(account).toString('hex');
}
