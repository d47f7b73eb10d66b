import { StateFile, type UserArea, type UserScope, setActiveDeviceName } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import {
  PHONE_ACCOUNT,
  PHONE_SERVICE,
  type PhoneSecret,
  persistPhoneSecret,
  readPhoneSecret,
} from '../secrets/phone-secret.ts';
import { type UserSettings, type UserSettingsDeps, openUserSettings } from '../secrets/user-settings.ts';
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

export interface ChannelSettingsDeps extends UserSettingsDeps {
  /** The default addresses of the access zones. */
  defaultAddresses: string[];
}

const KIND = {
  name: 'cloud-relay.json',
  service: PHONE_SERVICE,
  accounts: [PHONE_ACCOUNT],
  damaged: { allowMobileConnect: false },
};
const DEFAULTS: RelaySettings = { enabled: false };

/** The signed-in user's settings for connecting to their phone and the cloud. Without a user, the defaults apply. */
export class ChannelSettings implements UserArea {
  readonly #deps: ChannelSettingsDeps;
  #user: { place: UserSettings; file: StateFile<RelaySettings> } | undefined;
  /** Serializes changes, which may concern both the file and the secret. */
  readonly #changes = new SerialQueue();
  #secret: PhoneSecret = {};
  readonly #listeners: (() => void)[] = [];

  constructor(deps: ChannelSettingsDeps) {
    this.#deps = deps;
  }

  /** Enables the phone channel, unless the user has disabled it. */
  async enter({ uid, root }: UserScope): Promise<void> {
    const { log, defaultAddresses } = this.#deps;
    const place = await openUserSettings(this.#deps, root, KIND);
    const format = {
      initial: () => DEFAULTS,
      parse: (json: unknown) => parseRelaySettings(json, defaultAddresses),
    };
    const file = new StateFile(place.path, format, {
      log,
      readFailure: '读取 cloud-relay 配置失败',
      writeFailure: '写入 cloud-relay 配置失败',
      onRecovered: () => {
        this.#nameDevice();
        this.#notifyListeners();
      },
    });
    this.#secret = { ...(await readPhoneSecret(place.secrets)), uid };
    this.#user = { place, file };
    await file.open();
    this.#nameDevice();
    // The failure is logged. It concerns only the phone, so it must not keep the user from signing in.
    await this.ensurePelvoChannelEnabled().catch(() => false);
    this.#notifyListeners();
  }

  leave(): Promise<void> {
    return this.#changes.run(async () => {
      const user = this.#user;
      this.#user = undefined;
      this.#secret = {};
      setActiveDeviceName(null);
      this.#notifyListeners();
      await user?.file.close();
      await user?.place.release();
    });
  }

  #nameDevice(): void {
    setActiveDeviceName(this.getDeviceName() || null);
  }

  /** The listener is called after each saved change, and if the file can be read only after the start. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener);
  }

  get #settings(): RelaySettings {
    return this.#user?.file.state ?? DEFAULTS;
  }

  getPelvoChannel(): PelvoChannel {
    const { enabled, wsUrl, fileUploadUrl } = this.#settings;
    return { enabled, ...(wsUrl && { wsUrl }), ...(fileUploadUrl && { fileUploadUrl }), ...this.#secret };
  }

  /** An empty name means that the host name is used. */
  getDeviceName(): string {
    return this.#settings.deviceName ?? '';
  }

  getKeepAwake(): boolean {
    return this.#settings.keepAwake ?? false;
  }

  getAllowMobileConnect(): boolean {
    return this.#settings.allowMobileConnect ?? true;
  }

  getCloudChatConfig(): { url?: string } {
    return this.#settings.cloudChat ?? {};
  }

  /** Keeps the current upload URL and API key if omitted. Throws an error with a user-facing message. */
  async setPelvoChannel(channel: PelvoChannel): Promise<void> {
    await this.#change((settings) => this.#changePelvoChannel(settings, channel));
    this.#deps.log.info(`渠道配置已保存（enabled=${channel.enabled}）`);
  }

  /** Enables the channel unless the user disabled it. Returns whether this call enabled it. */
  async ensurePelvoChannelEnabled(): Promise<boolean> {
    let isEnabledNow = false;
    await this.#change(async (settings) => {
      const { enabled, channelDisabledByUser, wsUrl } = settings;
      if (enabled || channelDisabledByUser) return undefined;
      isEnabledNow = true;
      return this.#changePelvoChannel(settings, { enabled: true, wsUrl, uid: this.#secret.uid });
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
      const file = this.#user?.file;
      if (!file) throw new Error('请先登录');
      const before = file.state;
      await file.change(async (settings) => {
        const changes = await edit(settings);
        if (!changes) return settings;
        return parseRelaySettings(omitEmpty({ ...settings, ...changes }), this.#deps.defaultAddresses)!;
      });
      if (file.state !== before) this.#notifyListeners();
    });
  }

  #notifyListeners(): void {
    for (const listener of this.#listeners) listener();
  }

  async #persistSecret({ uid, apiKey }: PhoneSecret): Promise<void> {
    const secret = { ...(uid && { uid }), ...(apiKey && { apiKey }) };
    if (this.#user) await persistPhoneSecret(this.#user.place.secrets, secret);
    this.#secret = secret;
  }
}

function checkLength(text: string, name: string, limit: number): void {
  if (text.length > limit) throw new Error(`${name} 过长（最多 ${limit} 字符）`);
}
