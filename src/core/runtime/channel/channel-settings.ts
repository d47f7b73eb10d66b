import { join } from 'node:path';
import { type Log, StateFile, formatError, setActiveDeviceName } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import { fieldsOf } from '#shared/lib/fields';
import type { SecretStore } from '../contract.ts';
import { type PhoneSecret, parsePhoneSecret, persistPhoneSecret, readPhoneSecret } from '../secrets/phone-secret.ts';
import {
  HTTP,
  HTTP_AND_WS,
  MAX_DEVICE_NAME,
  type RelaySettings,
  isRelayAddress,
  parseRelaySettings,
  omitEmpty,
} from './relay-settings.ts';

const MAX_UID = 200;
const MAX_API_KEY = 512;

/** The channel that connects the phone assistant to the local agent. */
export interface PelvoChannel extends PhoneSecret {
  enabled: boolean;
  wsUrl?: string;
  fileUploadUrl?: string;
}

export interface ChannelSettingsDeps {
  dataDir: string;
  store: SecretStore;
  /** The default addresses of the access zones. */
  defaultAddresses: string[];
  log: Log;
}

/** Machine-wide settings for connecting to the user's phone and the cloud. */
export class ChannelSettings {
  readonly #deps: ChannelSettingsDeps;
  readonly #file: StateFile<RelaySettings>;
  /** Serializes changes, which may concern both the file and the secret. */
  readonly #changes = new SerialQueue();
  #secret: PhoneSecret = {};
  /** What an older version stored in the plain-text file. */
  #plain: PhoneSecret | undefined;
  readonly #listeners: (() => void)[] = [];

  constructor(deps: ChannelSettingsDeps) {
    this.#deps = deps;
    const format = {
      initial: () => ({ enabled: false }),
      parse: (json: unknown) => {
        const plain = parsePhoneSecret(json);
        if (plain.uid || plain.apiKey || 'localAuth' in fieldsOf(json)) this.#plain = plain;
        return parseRelaySettings(json, deps.defaultAddresses);
      },
    };
    this.#file = new StateFile(join(deps.dataDir, 'cloud-relay.json'), format, {
      log: deps.log,
      readFailure: '读取 cloud-relay 配置失败',
      writeFailure: '写入 cloud-relay 配置失败',
      onRecovered: () => void this.#apply().then(() => this.#notifyListeners()),
    });
  }

  async load(): Promise<void> {
    this.#secret = (await readPhoneSecret(this.#deps.store)) ?? {};
    await this.#file.open();
    await this.#apply();
  }

  async #apply(): Promise<void> {
    setActiveDeviceName(this.getDeviceName() || null);
    const plain = this.#plain;
    if (!plain) return;
    try {
      if (!this.#secret.uid && !this.#secret.apiKey) await this.#persistSecret(plain);
      await this.#file.change((settings) => ({ ...settings }));
      this.#plain = undefined;
    } catch (error) {
      this.#deps.log.warn(`cloud-relay 配置中的旧凭据未能移出: ${formatError(error)}`);
    }
  }

  /** The listener is called after each saved change, and if the file can be read only after the start. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener);
  }

  getPelvoChannel(): PelvoChannel {
    const { enabled, wsUrl, fileUploadUrl } = this.#file.state;
    return { enabled, ...(wsUrl && { wsUrl }), ...(fileUploadUrl && { fileUploadUrl }), ...this.#secret };
  }

  /** An empty name means that the host name is used. */
  getDeviceName(): string {
    return this.#file.state.deviceName ?? '';
  }

  getKeepAwake(): boolean {
    return this.#file.state.keepAwake ?? false;
  }

  getAllowMobileConnect(): boolean {
    return this.#file.state.allowMobileConnect ?? true;
  }

  getCloudChatConfig(): { url?: string } {
    return this.#file.state.cloudChat ?? {};
  }

  /** Keeps the current upload URL and API key if omitted. Throws an error with a user-facing message. */
  async setPelvoChannel(channel: PelvoChannel): Promise<void> {
    await this.#change((settings) => this.#changePelvoChannel(settings, channel));
    this.#deps.log.info(`渠道配置已保存（enabled=${channel.enabled}）`);
  }

  /** Enables the channel on sign-in unless the user disabled it. Returns whether this call enabled it. */
  async ensurePelvoChannelEnabled(uid: string): Promise<boolean> {
    let isEnabledNow = false;
    await this.#change(async (settings) => {
      const { enabled, channelDisabledByUser, wsUrl } = settings;
      const known = uid.trim() || this.#secret.uid;
      if (enabled || channelDisabledByUser || !known) return undefined;
      isEnabledNow = true;
      return this.#changePelvoChannel(settings, { enabled: true, wsUrl, uid: known });
    });
    if (!isEnabledNow) return false;
    this.#deps.log.info('渠道配置已保存（enabled=true）');
    this.#deps.log.info('渠道已按默认配置自动启用（wsUrl=默认，uid 已预填）');
    return true;
  }

  async setAllowMobileConnect(allowMobileConnect: boolean): Promise<void> {
    await this.#change(() => ({ allowMobileConnect }));
    this.#deps.log.info(`移动端连接开关已保存（allowMobileConnect=${allowMobileConnect}）`);
  }

  async setDeviceName(name: string): Promise<void> {
    const deviceName = name.trim().slice(0, MAX_DEVICE_NAME);
    await this.#change(() => ({ deviceName }));
    setActiveDeviceName(deviceName || null);
    this.#deps.log.info(`设备名称已保存（deviceName=${deviceName ? '<custom>' : '<hostname>'}）`);
  }

  async setKeepAwake(keepAwake: boolean): Promise<void> {
    await this.#change(() => ({ keepAwake }));
    this.#deps.log.info(`保持唤醒开关已保存（keepAwake=${keepAwake}）`);
  }

  async setCloudChatConfig({ url = '' }: { url?: string }): Promise<void> {
    const address = url.trim();
    if (!isRelayAddress(address, HTTP_AND_WS)) {
      throw new Error('云端对话 URL 格式不正确（支持 ws/wss/http/https，且不含空格引号）');
    }
    await this.#change(() => ({ cloudChat: address ? { url: address } : undefined }));
    this.#deps.log.info('云端对话配置已保存');
  }

  /** Stores the user's uid and enables the phone channel, unless they disabled it. */
  async signIn(uid: string): Promise<void> {
    await this.setLoginUid(uid);
    // The failure is logged. It concerns only the phone, so it must not keep the user from signing in.
    await this.ensurePelvoChannelEnabled(uid).catch(() => false);
  }

  setLoginUid(uid: string): Promise<void> {
    return this.#changes.run(async () => {
      const trimmed = uid.trim();
      if (!trimmed) throw new Error('uid 不能为空');
      checkLength(trimmed, 'uid', MAX_UID);
      if (trimmed === this.#secret.uid) return;
      await this.#persistSecret({ ...this.#secret, uid: trimmed });
      this.#deps.log.info('登录 uid 已保存');
    });
  }

  clearLoginUid(): Promise<void> {
    return this.#changes.run(async () => {
      if (!this.#secret.uid) return;
      await this.#persistSecret({ apiKey: this.#secret.apiKey });
      this.#deps.log.info('登录 uid 已清除（注销）');
    });
  }

  async #changePelvoChannel(settings: RelaySettings, channel: PelvoChannel): Promise<Partial<RelaySettings>> {
    const { enabled } = channel;
    const wsUrl = channel.wsUrl?.trim() ?? '';
    const uid = channel.uid?.trim() ?? '';
    const fileUploadUrl = channel.fileUploadUrl?.trim() ?? settings.fileUploadUrl ?? '';
    const apiKey = channel.apiKey?.trim() ?? this.#secret.apiKey ?? '';
    if (!isRelayAddress(wsUrl, HTTP_AND_WS)) {
      throw new Error('wsUrl 格式不正确（支持 ws/wss/http/https，且不含空格引号）');
    }
    checkLength(uid, 'uid', MAX_UID);
    if (enabled && !uid) throw new Error('启用渠道需要填写 uid（登录后自动预填）');
    if (!isRelayAddress(fileUploadUrl, HTTP)) {
      throw new Error('文件上传地址格式不正确（支持 http/https，且不含空格引号）');
    }
    checkLength(apiKey, 'apiKey', MAX_API_KEY);
    if (channel.apiKey?.trim() && !fileUploadUrl) throw new Error('填写 apiKey 时需同时填写文件上传地址');

    await this.#persistSecret({ uid, apiKey });
    return { enabled, wsUrl, fileUploadUrl, channelDisabledByUser: enabled ? undefined : true };
  }

  /** `edit` returns the fields to change, or undefined to change nothing. */
  #change(
    edit: (settings: RelaySettings) => Partial<RelaySettings> | Promise<Partial<RelaySettings> | undefined>,
  ): Promise<void> {
    return this.#changes.run(async () => {
      const before = this.#file.state;
      await this.#file.change(async (settings) => {
        const changes = await edit(settings);
        if (!changes) return settings;
        return parseRelaySettings(omitEmpty({ ...settings, ...changes }), this.#deps.defaultAddresses)!;
      });
      if (this.#file.state !== before) this.#notifyListeners();
    });
  }

  #notifyListeners(): void {
    for (const listener of this.#listeners) listener();
  }

  async #persistSecret({ uid, apiKey }: PhoneSecret): Promise<void> {
    const secret = { ...(uid && { uid }), ...(apiKey && { apiKey }) };
    await persistPhoneSecret(this.#deps.store, secret);
    this.#secret = secret;
  }
}

function checkLength(text: string, name: string, limit: number): void {
  if (text.length > limit) throw new Error(`${name} 过长（最多 ${limit} 字符）`);
}
