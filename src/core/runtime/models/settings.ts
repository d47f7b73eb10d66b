import { StateFile, type UserArea, type UserScope } from '#core/base';
import type { ModelConfigInput } from '#shared/agent/runtime';
import { SerialQueue } from '#shared/lib/async';
import { isFields, textOf } from '#shared/lib/fields';
import { type UserSettings, type UserSettingsDeps, openUserSettings } from '../secrets/user-settings.ts';
import { setVerifiedSecret } from '../secrets/verified-secret.ts';
import { DEFAULT_MODEL_NAME } from './catalog-entry.ts';
import { normalizeCustomHeaders } from './custom-headers.ts';
import type { ModelGateways } from './gateways.ts';

const SERVICE = 'model-proxy';
/** In the order in which they are saved: a new key must never meet the old address. */
const SECRETS = ['origin', 'apiKey', 'customHeaders'] as const;
const KIND = { name: 'model-proxy.json', service: SERVICE, accounts: SECRETS };
const API_BASE = /^https?:\/\/[\w.~:/?#@!$&()*+,;=%-]{1,300}$/;
const MAX_API_KEY_LENGTH = 1024;

/** The upstream service of the local model proxy. */
export interface ModelProxyConfig {
  /** Stored as an empty string for the default gateway, whose address may change. */
  apiBase: string;
  modelName: string;
  provider: string;
  /** A serialized JSON object, or empty. */
  customHeaders: string;
  /** Empty when the account credential is used. */
  apiKey: string;
}

interface StoredSecrets extends Pick<ModelProxyConfig, 'apiKey' | 'customHeaders'> {
  /** Where the user has entered them for, and the only place that gets them: another program may change the file. */
  origin: string;
}

const EMPTY: ModelProxyConfig = { apiBase: '', modelName: '', provider: '', customHeaders: '', apiKey: '' };

const NO_SECRETS: StoredSecrets = { origin: '', apiKey: '', customHeaders: '' };

export interface ModelProxySettingsDeps extends UserSettingsDeps {
  gateways: ModelGateways;
  /** Called if the file couldn't be read at the start and now could. */
  onRecovered?(): void;
}

function isApiBase(text: string): boolean {
  return API_BASE.test(text) && URL.canParse(text);
}

/**
 * The signed-in user's model service. Its key and headers are kept in their secure store, the rest in "model-proxy.json".
 * Without a user, it is the account's.
 */
export class ModelProxySettings implements UserArea {
  readonly #deps: ModelProxySettingsDeps;
  /** The file's state includes the secrets, so that a new address never meets the key of the old one. */
  #user: { place: UserSettings; file: StateFile<ModelProxyConfig> } | undefined;
  /** What the secure store holds. */
  #secrets = NO_SECRETS;
  /** Keeps the secrets and the file in step. */
  readonly #changes = new SerialQueue();

  constructor(deps: ModelProxySettingsDeps) {
    this.#deps = deps;
  }

  async enter({ root }: UserScope): Promise<void> {
    const place = await openUserSettings(this.#deps, root, KIND);
    const read = async (account: string) => (await place.secrets.get(SERVICE, account)) ?? '';
    this.#secrets = {
      origin: await read('origin'),
      apiKey: await read('apiKey'),
      customHeaders: await read('customHeaders'),
    };
    const format = {
      initial: () => EMPTY,
      parse: (json: unknown) => this.#parse(json),
      serialize: ({ apiBase, modelName, provider }: ModelProxyConfig) =>
        JSON.stringify({ apiBase, modelName, provider }, null, 2),
    };
    const file = new StateFile(place.path, format, {
      log: this.#deps.log,
      readFailure: '读取 model-proxy 配置失败',
      writeFailure: '写入 model-proxy 配置失败',
      onRecovered: this.#deps.onRecovered,
    });
    this.#user = { place, file };
    await file.open();
    const { apiBase, apiKey, customHeaders } = file.state;
    if (this.#secrets.origin || !(apiKey || customHeaders)) return;
    // Earlier versions stored no origin. If it can't be saved, the next start tries again.
    const origin = this.#originOf(apiBase);
    await this.#changes.run(() => this.#saveSecrets({ ...this.#secrets, origin })).catch(() => undefined);
  }

  leave(): Promise<void> {
    return this.#changes.run(async () => {
      const user = this.#user;
      this.#user = undefined;
      this.#secrets = NO_SECRETS;
      await user?.file.close();
      await user?.place.release();
    });
  }

  #parse(json: unknown): ModelProxyConfig | undefined {
    if (!isFields(json)) return undefined;
    const text = (field: string) => textOf(json[field]) ?? '';
    const apiBase = isApiBase(text('apiBase')) ? text('apiBase') : '';
    const { origin, ...secrets } = this.#secrets;
    return {
      apiBase,
      modelName: text('modelName'),
      provider: text('provider'),
      ...(!origin || origin === this.#originOf(apiBase) ? secrets : { apiKey: '', customHeaders: '' }),
    };
  }

  /** The account's gateway counts as one place, although its address differs between zones. */
  #originOf(apiBase: string): string {
    return !apiBase || this.#deps.gateways.isDefaultBase(apiBase) ? 'gateway' : new URL(apiBase).origin;
  }

  getModelProxyConfig(): ModelProxyConfig {
    const { gateways } = this.#deps;
    const { apiBase, modelName, provider, ...secrets } = this.#user?.file.state ?? EMPTY;
    return {
      // A default address stored by an older version also follows the access zone.
      apiBase: !apiBase || gateways.isDefaultBase(apiBase) ? gateways.defaultBase() : apiBase,
      modelName: modelName || DEFAULT_MODEL_NAME,
      provider: provider || 'OpenAI',
      ...secrets,
    };
  }

  /**
   * Returns the service for a model call. Rejects if the user has secrets for a service of their own whose address can't
   * be read yet, because what they ask must not go to another service.
   */
  async readForCall(): Promise<ModelProxyConfig> {
    if (this.#secrets.apiKey || this.#secrets.customHeaders) await this.#user?.file.read();
    return this.getModelProxyConfig();
  }

  /** The model in use at a custom service, or undefined for the account's service. */
  getCustomModel(): string | undefined {
    const { apiBase, modelName } = this.getModelProxyConfig();
    return this.#deps.gateways.isGateway(apiBase) ? undefined : modelName;
  }

  /** On failure, throws an error with a user-facing message and changes nothing. */
  async setModelProxyConfig(input: ModelConfigInput): Promise<ModelProxyConfig> {
    await this.#change(() => this.#check(input));
    return this.getModelProxyConfig();
  }

  /** Returns whether the name changed. */
  async setModelName(modelName: string): Promise<boolean> {
    let hasChanged = false;
    await this.#open().file.change((stored) => {
      hasChanged = (stored.modelName || DEFAULT_MODEL_NAME) !== modelName;
      return hasChanged ? { ...stored, modelName } : stored;
    });
    return hasChanged;
  }

  #check(input: ModelConfigInput): ModelProxyConfig {
    // Most services print the address of the operation, which the agent appends itself.
    const apiBase = input.apiBase.trim().replace(/\/chat\/completions\/?(?=$|\?)/, '');
    const modelName = input.modelName.trim();
    const apiKey = input.apiKey?.trim() ?? (this.#isCurrentOrigin(apiBase) ? this.getModelProxyConfig().apiKey : '');
    if (!isApiBase(apiBase)) throw new Error('API Base 格式不正确（支持 http/https，且不含空格引号）');
    if (!modelName) throw new Error('请填写模型名');
    if (apiKey.length > MAX_API_KEY_LENGTH) throw new Error('API Key 过长（最多 1024 字符）');
    if (!apiKey && this.#deps.gateways.needsApiKey(apiBase)) {
      throw new Error('当前 API Base 是公网服务，必须填写 API Key');
    }
    return {
      apiBase: this.#deps.gateways.isDefaultBase(apiBase) ? '' : apiBase,
      modelName,
      provider: input.provider?.trim() ?? '',
      customHeaders: normalizeCustomHeaders(input.customHeaders),
      apiKey,
    };
  }

  /** A stored key is only reused for the origin it was entered for, so it can't leak to another service. */
  #isCurrentOrigin(apiBase: string): boolean {
    return URL.parse(apiBase)?.origin === new URL(this.getModelProxyConfig().apiBase).origin;
  }

  #open() {
    if (!this.#user) throw new Error('用户已退出，模型服务未保存');
    return this.#user;
  }

  #change(edit: (stored: ModelProxyConfig) => ModelProxyConfig): Promise<void> {
    return this.#changes.run(async () => {
      const { file } = this.#open();
      const previous = this.#secrets;
      try {
        await file.change(async (stored) => {
          const next = edit(stored);
          const { apiBase, apiKey, customHeaders } = next;
          const origin = apiKey || customHeaders ? this.#originOf(apiBase) : '';
          await this.#saveSecrets({ origin, apiKey, customHeaders });
          return next;
        });
      } catch (error) {
        // Or the new key would be sent to the old address after a restart.
        await this.#saveSecrets(previous);
        throw error;
      }
    });
  }

  async #saveSecrets(next: StoredSecrets): Promise<void> {
    for (const account of SECRETS) {
      if (next[account] === this.#secrets[account]) continue;
      await this.#saveSecret(account, next[account]);
      this.#secrets = { ...this.#secrets, [account]: next[account] };
    }
  }

  async #saveSecret(account: string, secret: string): Promise<void> {
    const { secrets } = this.#open().place;
    if (secret) return setVerifiedSecret(secrets, SERVICE, account, secret);
    await secrets.remove(SERVICE, account);
    if ((await secrets.get(SERVICE, account)) !== null) throw new Error(`安全存储删除校验失败: ${SERVICE}/${account}`);
  }
}
