import { StateFile, type UserArea, type UserScope } from '#core/base';
import type { ModelConfigInput, ServiceModels } from '#shared/agent/runtime';
import { SerialQueue } from '#shared/lib/async';
import { isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { type UserSettings, type UserSettingsDeps, openUserSettings } from '../secrets/user-settings.ts';
import { setVerifiedSecret } from '../secrets/verified-secret.ts';
import { DEFAULT_MODEL_NAME } from './catalog-entry.ts';
import { normalizeCustomHeaders } from './custom-headers.ts';
import type { ModelGateways } from './gateways.ts';

const SERVICE = 'model-proxy';
/** In the order in which they are saved: a new key must never meet the old address. */
const SECRETS = ['origin', 'apiKey', 'customHeaders', 'kept'] as const;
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
  /**
   * The service that the user has entered them for, and the only place that gets them: another program may change or
   * damage the file. Earlier versions stored only the origin of its address.
   */
  origin: string;
  /** A serialized `KeptService`, or empty. */
  kept: string;
}

/** The user's own service while they use the account's. */
export interface KeptService extends ServiceModels, Pick<ModelProxyConfig, 'apiBase' | 'customHeaders' | 'apiKey'> {}

const EMPTY: ModelProxyConfig = { apiBase: '', modelName: '', provider: '', customHeaders: '', apiKey: '' };

const NO_SECRETS: StoredSecrets = { origin: '', apiKey: '', customHeaders: '', kept: '' };
const GATEWAY = 'gateway';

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
      kept: await read('kept'),
    };
    const format = {
      initial: () => this.#withoutFile(),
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
    const origin = this.#serviceOf(file.state);
    const isOther = this.#secrets.origin && this.#originOf(this.#secrets.origin) !== this.#originOf(origin);
    // If the file is missing, a key for the account's service still belongs to that.
    if (!file.isRead || isOther || !origin) return;
    // Earlier versions didn't store the whole address. If it can't be saved, the next start tries again.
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

  /** If the file is damaged, missing or in use, what the user asks still goes to their own service only. */
  #withoutFile(): ModelProxyConfig {
    const { origin, apiKey, customHeaders } = this.#secrets;
    return this.#originOf(origin) === GATEWAY ? EMPTY : { ...EMPTY, apiBase: origin, apiKey, customHeaders };
  }

  #parse(json: unknown): ModelProxyConfig | undefined {
    if (!isFields(json)) return undefined;
    const text = (field: string) => textOf(json[field]) ?? '';
    const apiBase = isApiBase(text('apiBase')) ? text('apiBase') : '';
    const { origin, apiKey, customHeaders } = this.#secrets;
    const isTheirs = !origin || this.#originOf(origin) === this.#originOf(apiBase);
    return {
      apiBase,
      modelName: text('modelName'),
      provider: text('provider'),
      ...(isTheirs ? { apiKey, customHeaders } : { apiKey: '', customHeaders: '' }),
    };
  }

  /** Returns what is stored as `origin`: nothing for the account's service as everybody has it. */
  #serviceOf({ apiBase, apiKey, customHeaders }: ModelProxyConfig): string {
    return apiBase || (apiKey || customHeaders ? GATEWAY : '');
  }

  /** The account's gateway counts as one place, although its address differs between zones. */
  #originOf(apiBase: string): string {
    const isGateway = !apiBase || apiBase === GATEWAY || this.#deps.gateways.isDefaultBase(apiBase);
    return isGateway ? GATEWAY : new URL(apiBase).origin;
  }

  getKeptService(): KeptService | undefined {
    return parseJson(this.#secrets.kept) as KeptService | undefined;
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
   * Returns the service for a model call. Rejects if the user has a service of their own whose settings can't be read
   * yet, because what they ask must not go to another service.
   */
  async readForCall(): Promise<ModelProxyConfig> {
    if (this.#secrets.origin) await this.#user?.file.read();
    return this.getModelProxyConfig();
  }

  /** The model in use at a custom service, or undefined for the account's service. */
  getCustomModel(): string | undefined {
    const { apiBase, modelName } = this.getModelProxyConfig();
    return this.#deps.gateways.isGateway(apiBase) ? undefined : modelName;
  }

  /** On failure, throws an error with a user-facing message and changes nothing. */
  async setModelProxyConfig(input: ModelConfigInput): Promise<ModelProxyConfig> {
    await this.#change(() => this.#check(input), input);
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
    const apiKey = input.apiKey?.trim() ?? this.#keyFor(apiBase);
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
  #keyFor(apiBase: string): string {
    const origin = URL.parse(apiBase)?.origin;
    const known = [this.getModelProxyConfig(), this.getKeptService()];
    return known.find((service) => service && new URL(service.apiBase).origin === origin)?.apiKey ?? '';
  }

  #open() {
    if (!this.#user) throw new Error('用户已退出，模型服务未保存');
    return this.#user;
  }

  #change(
    edit: (stored: ModelProxyConfig) => ModelProxyConfig,
    { former, forgetsOwn }: ModelConfigInput,
  ): Promise<void> {
    return this.#changes.run(async () => {
      const { file } = this.#open();
      const previous = this.#secrets;
      try {
        await file.change(async (stored) => {
          const next = edit(stored);
          const { apiKey, customHeaders } = next;
          const wasOwn = this.#originOf(stored.apiBase) !== GATEWAY;
          const kept = next.apiBase || forgetsOwn ? '' : wasOwn ? keptText(stored, former) : previous.kept;
          await this.#saveSecrets({ origin: this.#serviceOf(next), apiKey, customHeaders, kept });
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

function keptText({ apiBase, apiKey, customHeaders, modelName }: ModelProxyConfig, former?: ServiceModels): string {
  const { models, defaultModel } = former ?? { models: [modelName], defaultModel: modelName };
  return JSON.stringify({ apiBase, apiKey, customHeaders, models, defaultModel } satisfies KeptService);
}
