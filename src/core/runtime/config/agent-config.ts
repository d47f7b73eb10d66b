import { join } from 'node:path';
import { type Log, type UserArea, formatError, readTextFile, writeFileAtomic } from '#core/base';
import { AGENT_CONFIG_FILE, AGENT_ENV_FILE, CONFIG_TEMPLATE_FILE } from '#shared/agent/agent-files';
import type { PermissionProfile } from '#shared/chat/permission';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { AgentControl } from '../contract.ts';
import { forceSandboxOff } from '../sandbox/sandbox-section.ts';
import { patchOstrumMemoryConfig } from './memory-section.ts';
import { type AgentModelEndpoint, patchModelEnv } from './model-env.ts';
import { resolveDovrinPermissionConfig } from './permission-profiles.ts';
import { type PelvoRuntimeConfig, isPelvoReady, upsertPelvoRuntime } from './phone-section.ts';
import { waitForTemplateStamp } from './template-stamp.ts';

const STAMP_TIMEOUT_MS = 15_000;

export interface AgentConfigDeps {
  agent: AgentControl;
  modelEndpoint(): AgentModelEndpoint;
  phoneChannel(): PelvoRuntimeConfig | Promise<PelvoRuntimeConfig>;
  hasMemory(): Promise<boolean>;
  log: Log;
}

/** Keeps the agent's config files in sync with the user's settings. */
export class AgentConfig implements UserArea {
  readonly #deps: AgentConfigDeps;
  readonly #edits = new SerialQueue();
  /** The last profile written, and the user's config file it was written to. */
  #written: { file: string; profile: PermissionProfile } | undefined;
  /** The phone channel settings that the gateway was last started with, as text. */
  #appliedChannel: string | undefined;

  constructor(deps: AgentConfigDeps) {
    this.#deps = deps;
  }

  async enter(): Promise<void> {}

  /** Waits for edits in progress, such as the one after the models were fetched: the user's folder may be deleted next. */
  async leave(): Promise<void> {
    await this.#edits.run(async () => {});
  }

  async prepare(): Promise<void> {
    await this.ensureConfigFile();
    await this.syncModelEndpoint();
  }

  /** Returns whether the agent's permissions had changed, in which case it must reload them. */
  async applyPostSyncRuntimePatches(signal: AbortSignal): Promise<boolean> {
    const { agent, log } = this.#deps;
    const folders = { workspaceDir: agent.workspaceDir(), packagedResourcesDir: agent.packagedResourcesDir() };
    try {
      await waitForTemplateStamp(folders, log, STAMP_TIMEOUT_MS, signal);
    } catch (error) {
      if (signal.aborted) return false;
      throw error;
    }
    await this.#applyCoreSettings();
    const file = this.#configFile();
    return this.#edits.run(async () => {
      // Only now, because a turn may just have applied another profile.
      return this.#written?.file === file && this.#writeProfile(this.#written.profile, file);
    });
  }

  /** Whether the gateway must be restarted to get the current phone channel settings. */
  async hasPelvoChanged(): Promise<boolean> {
    return JSON.stringify(await this.#deps.phoneChannel()) !== this.#appliedChannel;
  }

  async ensureConfigFile(): Promise<void> {
    const { agent, log } = this.#deps;
    try {
      const file = this.#configFile();
      if ((await readTextFile(file)) !== undefined) return;
      const templateFile = join(agent.packagedResourcesDir(), CONFIG_TEMPLATE_FILE);
      const template = await readTextFile(templateFile);
      if (template === undefined) {
        log.warn(`[dovrin] 未找到 config.yaml 模板: ${templateFile}`);
      } else {
        await writeFileAtomic(file, template);
        log.info('[dovrin] 已从模板拷贝 config.yaml 到用户目录');
      }
      await this.applyPermissionProfile('auto_approve');
    } catch (error) {
      log.warn(`[dovrin] 用户配置初始化失败: ${formatError(error)}`);
    }
  }

  /** Returns whether the file changed, in which case the agent must reload its permissions. */
  async applyPermissionProfile(profile: PermissionProfile): Promise<boolean> {
    const file = this.#configFile();
    return this.#edits.run(() => this.#writeProfile(profile, file));
  }

  /** Call it within `#edits`. */
  async #writeProfile(profile: PermissionProfile, file: string): Promise<boolean> {
    const { log } = this.#deps;
    const knobs = resolveDovrinPermissionConfig(profile);
    try {
      // Loaded on first use, because of the parser.
      const { hasPermissions, upsertPermissionsForProfile } = await import('./permissions-section.ts');
      const changed = await patchFile(file, (text) => upsertPermissionsForProfile(text, knobs));
      // The agent would otherwise work with other permissions than the user has chosen.
      if (!hasPermissions((await readTextFile(file)) ?? '', knobs)) {
        throw new Error(`${AGENT_CONFIG_FILE} 中的权限设置无法更新，请检查或删除这个文件：${file}`);
      }
      this.#written = { file, profile };
      if (changed) log.info(`[dovrin] permissions 已按档位写入系统 yaml: ${profile}`);
      return changed;
    } catch (error) {
      log.warn(`[dovrin] permissions 档位写入失败: ${formatError(error)}`);
      throw new Error(`权限模式未能生效: ${errorMessage(error)}`, { cause: error });
    }
  }

  /** Returns whether the file changed. The agent reads it only at startup. */
  async syncModelEndpoint(): Promise<boolean> {
    const file = join(this.#deps.agent.workspaceDir(), AGENT_ENV_FILE);
    return this.#edit(file, (text) => patchModelEnv(text, this.#deps.modelEndpoint()));
  }

  async read(): Promise<string> {
    return (await readTextFile(this.#configFile())) ?? '';
  }

  /** Returns whether the file changed. */
  patch(patch: (text: string) => string): Promise<boolean> {
    return this.#edit(this.#configFile(), patch);
  }

  /**
   * Sets what the core decides: the sandbox, the memory and the phone channel. Throws rather than letting the gateway
   * start with plain-text credentials in the file.
   */
  async #applyCoreSettings(): Promise<void> {
    const { phoneChannel, hasMemory, log } = this.#deps;
    if (await this.patch(forceSandboxOff)) log.info('[dovrin] sandbox.enabled 已强制 false（非用户设置）');
    if ((await hasMemory()) && (await this.patch(patchOstrumMemoryConfig))) {
      log.info('[dovrin] 已注册 Ostrum memory MCP，并关闭内置自动记忆');
    }
    const channel = await phoneChannel();
    this.#appliedChannel = JSON.stringify(channel);
    if (await this.patch((text) => upsertPelvoRuntime(text, channel))) {
      log.info(`[dovrin] pelvo 渠道已写入系统 yaml（enabled=${isPelvoReady(channel)}，指向本地中转）`);
    }
  }

  #configFile(): string {
    return join(this.#deps.agent.workspaceDir(), AGENT_CONFIG_FILE);
  }

  #edit(file: string, patch: (text: string) => string): Promise<boolean> {
    return this.#edits.run(() => patchFile(file, patch));
  }
}

/** Returns whether the file changed. */
async function patchFile(file: string, patch: (text: string) => string): Promise<boolean> {
  const text = (await readTextFile(file)) ?? '';
  const patched = patch(text);
  if (patched === text) return false;
  await writeFileAtomic(file, patched);
  return true;
}
