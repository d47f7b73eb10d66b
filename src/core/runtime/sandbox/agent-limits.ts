import type { PlatformPath } from 'node:path';
import { ToolError, checkOnDrive, realPath } from '#core/base';
import { type SandboxSecurityConfig, findNetworkRule, hasNetworkRules, hasSandboxRules } from '#shared/agent/sandbox';
import type { PermissionProfile } from '#shared/chat/permission';
import { isForeignShare } from '#shell';

const PAGE = '「设置 › 安全中心」';

export interface AgentLimitsDeps {
  /** The application's own data, with the limits themselves. */
  dataDir: string;
  /** The folders that hold the user's files. Some of them are in the data folder. */
  userFolders(): Promise<string[]>;
  /** Compares paths by the platform's rules. */
  folders: { path: PlatformPath; isPathUnderRoots(path: string, roots: string[]): boolean };
  sandbox(): Promise<SandboxSecurityConfig>;
  /** The permissions that the user has given the conversation's turn. */
  profileOf(conversationId: string): PermissionProfile | undefined;
  taskFolder(conversationId: string): Promise<string | undefined>;
}

/** Names the setting that refuses, for the agent and for the user. */
const refuse = (message: string): never => {
  throw new ToolError(403, 'REFUSED_BY_SANDBOX', message, `用户可以在${PAGE}修改这条规则。不要换别的办法绕过它`);
};

/**
 * The sandbox limits only the agent's own processes. Whatever the core or the window does for the agent asks here first,
 * at each call, because the user may change the rules at any time.
 */
export class AgentLimits {
  readonly #deps: AgentLimitsDeps;
  readonly #listeners: (() => void)[] = [];

  constructor(deps: AgentLimitsDeps) {
    this.#deps = deps;
  }

  /** For what was allowed earlier and goes on: calls the listener when the user has saved other rules. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener);
  }

  noteChange(): void {
    for (const listener of this.#listeners) listener();
  }

  /** Throws a `ToolError` if the agent may not reach the URL's host. */
  async requireHost(url: string): Promise<void> {
    const { enabled, network } = await this.#deps.sandbox();
    // A file that a page has made belongs to the page's site.
    const host = URL.parse(url.replace(/^blob:/i, ''))?.hostname;
    const rule = enabled && host && findNetworkRule(network, host);
    if (rule === 'disableAll') refuse(`${PAGE}已为助手断开网络，不能访问 ${host}`);
    if (rule === 'blockedDomains') refuse(`${PAGE}禁止助手访问 ${host}`);
    if (rule === 'allowedDomains') refuse(`${PAGE}允许助手访问的域名里没有 ${host}`);
  }

  mayReachHost(url: string): Promise<boolean> {
    return this.requireHost(url).then(
      () => true,
      () => false,
    );
  }

  async hasNetworkRules(): Promise<boolean> {
    const { enabled, network } = await this.#deps.sandbox();
    return enabled && hasNetworkRules(network);
  }

  /**
   * Throws a `ToolError` if the path is in a folder that is closed to the agent, on a network share that it may not reach,
   * or to be written among the application's own data. A relative path is in the folder of the conversation.
   */
  async requireFile(named: string, access: 'read' | 'write', conversationId?: string): Promise<void> {
    if (isForeignShare(named) && (await this.hasNetworkRules())) {
      refuse(`${PAGE}限制了助手能访问的网络，所以不能访问网络共享里的文件：${named}`);
    }
    const folder = conversationId && (await this.#deps.taskFolder(conversationId));
    const path = this.#deps.folders.path.resolve(folder ?? '', named);
    if (access === 'write' && (await this.#isOwnData(path))) {
      const hint = '换一个文件夹，例如当前任务的文件夹';
      throw new ToolError(403, 'REFUSED_BY_SANDBOX', `这是 PelvoDevu 自己的数据文件夹，助手不能写入：${path}`, hint);
    }
    const { enabled, filesystem } = await this.#deps.sandbox();
    const closed = access === 'read' ? filesystem.denyRead : filesystem.denyWrite;
    if (!enabled || closed.length === 0) return;
    const verb = access === 'read' ? '读取' : '写入';
    // One may hold the closed folder under another name, as "\\localhost\c$" and "\\wsl$\Ubuntu\mnt\c" do.
    if (isForeignShare(named)) refuse(`${PAGE}禁止助手${verb}一些文件夹，网络共享可能通向它们：${named}`);
    if (!(await this.#isIn(path, closed))) return;
    refuse(`${PAGE}禁止助手${verb}这个文件夹里的文件：${path}`);
  }

  /**
   * Throws a `ToolError` if there is any limit. For programs that can reach whatever the user can. Forbidden domains don't
   * count for a program that `hasOneService`, or forbidding one site would disable them all.
   */
  async requireNoLimits(program: string, { hasOneService = false } = {}): Promise<void> {
    const { enabled, filesystem, network } = await this.#deps.sandbox();
    const { allowedDomains, blockedDomains } = network.egress;
    const egress = { allowedDomains, blockedDomains: hasOneService ? [] : blockedDomains };
    if (!enabled || !hasSandboxRules({ filesystem, network: { ...network, egress } })) return;
    refuse(`${PAGE}限制了助手能访问的网络或文件夹，而${program}不受沙箱约束，所以不能使用`);
  }

  /** Whether the agent may read this file in the conversation without asking the user. */
  async mayReadFile(conversationId: string, path: string): Promise<boolean> {
    const { enabled, filesystem } = await this.#deps.sandbox();
    if (enabled && (await this.#isIn(path, filesystem.denyRead))) return false;
    if ((this.#deps.profileOf(conversationId) ?? 'default') !== 'default') return true;
    const folder = await this.#deps.taskFolder(conversationId);
    return this.#isIn(path, [...(folder ? [folder] : []), ...(enabled ? filesystem.allowRead : [])]);
  }

  async #isOwnData(path: string): Promise<boolean> {
    const { dataDir, userFolders } = this.#deps;
    if (!(await this.#isIn(path, [dataDir]))) return false;
    for (const folder of await userFolders()) {
      // The user may have chosen a folder that contains the data folder.
      if ((await this.#isIn(path, [folder])) && !(await this.#isIn(dataDir, [folder]))) return false;
    }
    return true;
  }

  async #isIn(path: string, roots: string[]): Promise<boolean> {
    const [file, ...folders] = await Promise.all([path, ...roots].map((each) => this.#resolve(each)));
    return this.#deps.folders.isPathUnderRoots(file!, folders);
  }

  /** Follows links, also in the folders of a file that is yet to be written. */
  async #resolve(path: string): Promise<string> {
    const { dirname, basename, join, resolve } = this.#deps.folders.path;
    const full = resolve(path);
    const parent = dirname(full);
    return checkOnDrive(full, () => realPath(full)).catch(async () =>
      parent === full ? full : join(await this.#resolve(parent), basename(full)),
    );
  }
}
