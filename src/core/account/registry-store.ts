import { BUILD_FLAVOR } from '#core/base';
import type { Platform } from '#shell';
import type { SecretBackend } from './secret-backend.ts';

type RegistryTool = NonNullable<Platform['registry']>;

/** The application's root key. Each service has a subkey under it. */
const ROOT_KEYS = { prod: 'HKCU\\Software\\ZarnDesktop', debug: 'HKCU\\Software\\ZarnDesktopDebug' };

/** The registry tool's exit code for a missing key or value. */
const NOT_FOUND = 1;

/** Stores each secret in its own registry value. */
export class RegistryStore implements SecretBackend {
  readonly #run: RegistryTool;

  constructor(run: RegistryTool) {
    this.#run = run;
  }

  async get(service: string, account: string): Promise<string | undefined> {
    const name = valueName(account);
    const { code, stdout, stderr } = await this.#run(['query', keyOf(service), '/v', name]);
    if (code === NOT_FOUND) return undefined;
    if (code !== 0) throw new Error(`注册表读取失败: ${stderr.trim() || `exit ${code}`}`);
    return new RegExp(`^\\s+${name}\\s+REG_SZ\\s+(\\S+)`, 'm').exec(stdout)?.[1];
  }

  async set(service: string, account: string, sealed: string): Promise<void> {
    const value = ['/v', valueName(account), '/t', 'REG_SZ', '/d', sealed];
    const { code, stdout, stderr } = await this.#run(['add', keyOf(service), ...value, '/f']);
    if (code !== 0) throw new Error(`注册表写入失败: ${stderr.trim() || stdout.trim() || `exit ${code}`}`);
  }

  async remove(service: string, account: string): Promise<void> {
    await this.#run(['delete', keyOf(service), '/v', valueName(account), '/f']).catch(() => undefined);
  }

  async removeService(service: string): Promise<void> {
    await this.#run(['delete', keyOf(service), '/f']).catch(() => undefined);
  }
}

function keyOf(service: string): string {
  return `${ROOT_KEYS[BUILD_FLAVOR]}\\${service}`;
}

/** Hex-encoded because registry value names are case-insensitive. */
function valueName(account: string): string {
  return Buffer.from(account).toString('hex');
}
