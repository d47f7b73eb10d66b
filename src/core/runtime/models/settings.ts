import { join } from 'node:path';
import { type Log, formatError, readJsonFile, writeFileAtomic } from '#core/base';
import type { ModelConfigInput } from '#shared/agent/runtime';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { isFields, textOf } from '#shared/lib/fields';
import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from '../secrets/verified-secret.ts';
import { DEFAULT_MODEL_NAME } from './catalog-entry.ts';
import { normalizeCustomHeaders } from './custom-headers.ts';
import type { ModelGateways } from './gateways.ts';

const SERVICE = 'model-proxy';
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

const EMPTY: ModelProxyConfig = { apiBase: '', modelName: '', provider: '', customHeaders: '', apiKey: '' };

export interface ModelProxySettingsDeps {
  dataDir: string;
  secrets: SecretStore;
  gateways: ModelGateways;
  log: Log;
}

function isApiBase(text: string): boolean {
  return API_BASE.test(text) && URL.canParse(text);
}

function parseStored(value: unknown): ModelProxyConfig | undefined {
  if (!isFields(value)) return undefined;
  const text = (field: string) => textOf(value[field]) ?? '';
  return {
    apiBase: isApiBase(text('apiBase')) ? text('apiBase') : '',
    modelName: text('modelName'),
    provider: text('provider'),
    customHeaders: text('customHeaders'),
    apiKey: text('apiKey'),
  };
}

/** Machine-wide settings. The key and headers are kept in the secure store, the rest in "model-proxy.json". */
export class ModelProxySettings {
  readonly #deps: ModelProxySettingsDeps;
  readonly #file: string;
  readonly #changes = new SerialQueue();
  #stored = EMPTY;
  /** The file exists but couldn't be read, perhaps because another program held it. */
  #isUnread = false;

  constructor(deps: ModelProxySettingsDeps) {
    this.#deps = deps;
    this.#file = join(deps.dataDir, 'model-proxy.json');
  }

  async load(): Promise<void> {
    const { secrets, log } = this.#deps;
    let hasProxyKey = false;
    const parse = (value: unknown) => {
      hasProxyKey = isFields(value) && 'proxyKey' in value;
      return parseStored(value);
    };
    let isUnread = false;
    const stored = await readJsonFile(this.#file, parse).catch((error: unknown) => {
      isUnread = true;
      log.warn(`读取 model-proxy 配置失败: ${formatError(error)}`);
    });
    const file = stored ?? EMPTY;
    const apiKey = (await secrets.get(SERVICE, 'apiKey')) ?? '';
    const customHeaders = (await secrets.get(SERVICE, 'customHeaders')) ?? '';
    this.#stored = { ...file, apiKey, customHeaders };
    this.#isUnread = isUnread;
    // Older versions stored the secrets in the plain-text file.
    if (file.apiKey || file.customHeaders || hasProxyKey) {
      await this.#save({
        ...file,
        apiKey: apiKey || file.apiKey,
        customHeaders: customHeaders || this.#migrateHeaders(file.customHeaders),
      });
    }
  }

  /** Older versions didn't validate headers, and an invalid one would make every model call fail. */
  #migrateHeaders(stored: string): string {
    try {
      return normalizeCustomHeaders(stored);
    } catch (error) {
      this.#deps.log.warn(`[model-proxy] 已忽略无效的自定义 Header: ${errorMessage(error)}`);
      return '';
    }
  }

  getModelProxyConfig(): ModelProxyConfig {
    const { gateways } = this.#deps;
    const { apiBase, modelName, provider, ...secrets } = this.#stored;
    return {
      // A default address stored by an older version also follows the access zone.
      apiBase: !apiBase || gateways.isDefaultBase(apiBase) ? gateways.defaultBase() : apiBase,
      modelName: modelName || DEFAULT_MODEL_NAME,
      provider: provider || 'OpenAI',
      // They belong to the address in the unread file, and must not be sent to the default one.
      ...(this.#isUnread ? { customHeaders: '', apiKey: '' } : secrets),
    };
  }

  /** The model in use at a custom service, or undefined for the account's service. */
  getCustomModel(): string | undefined {
    const { apiBase, modelName } = this.getModelProxyConfig();
    return this.#deps.gateways.isGateway(apiBase) ? undefined : modelName;
  }

  /** On failure, throws an error with a user-facing message and changes nothing. */
  setModelProxyConfig(input: ModelConfigInput): Promise<ModelProxyConfig> {
    return this.#changes.run(async () => {
      if (this.#isUnread) await this.load();
      await this.#save(this.#check(input));
      return this.getModelProxyConfig();
    });
  }

  /** Returns whether the name changed. */
  setModelName(modelName: string): Promise<boolean> {
    return this.#changes.run(async () => {
      if (this.#isUnread) await this.load();
      if (this.getModelProxyConfig().modelName === modelName) return false;
      // This runs at every sign-in, and would replace the user's service in the file by the default one.
      if (this.#isUnread) this.#stored = { ...this.#stored, modelName };
      else await this.#save({ ...this.#stored, modelName });
      return true;
    });
  }

  #check(input: ModelConfigInput): ModelProxyConfig {
    const apiBase = input.apiBase.trim();
    const modelName = input.modelName.trim();
    const apiKey = input.apiKey?.trim() ?? (this.#isCurrentOrigin(apiBase) ? this.getModelProxyConfig().apiKey : '');
    if (!isApiBase(apiBase)) throw new Error('API Base 格式不正确（支持 http/https，且不含空格引号）');
    if (!modelName) throw new Error('请填写模型名');
    if (apiKey.length > MAX_API_KEY_LENGTH) throw new Error('API Key 过长（最多 1024 字符）');
    if (!apiKey && !this.#deps.gateways.usesLoginCredential(apiBase)) {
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

  async #save(next: ModelProxyConfig): Promise<void> {
    const previous = this.#stored;
    await this.#saveSecrets(next, previous);
    try {
      const { apiBase, modelName, provider } = next;
      await writeFileAtomic(this.#file, JSON.stringify({ apiBase, modelName, provider }, null, 2));
    } catch (error) {
      this.#deps.log.warn(`写入 model-proxy 配置失败: ${formatError(error)}`);
      // Roll back, or the new key would be sent to the old address after a restart.
      await this.#saveSecrets(previous, next);
      throw error;
    }
    this.#stored = next;
    this.#isUnread = false;
  }

  async #saveSecrets(next: ModelProxyConfig, previous: ModelProxyConfig): Promise<void> {
    for (const account of ['apiKey', 'customHeaders'] as const) {
      if (next[account] !== previous[account]) await this.#saveSecret(account, next[account]);
    }
  }

  async #saveSecret(account: string, secret: string): Promise<void> {
    const { secrets } = this.#deps;
    if (secret) return setVerifiedSecret(secrets, SERVICE, account, secret);
    await secrets.remove(SERVICE, account);
    if ((await secrets.get(SERVICE, account)) !== null) throw new Error(`安全存储删除校验失败: ${SERVICE}/${account}`);
  }
}
