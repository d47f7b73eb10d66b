import { constants, copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, StateFile, type UserArea } from '#core/base';
import { isFields, textOf } from '#shared/lib/fields';
import type { AgentControl } from '../contract.ts';

const EXPERT_REPO_FILE = 'zarn-expert-repo.json';

const FORMAT = {
  initial: (): { url?: string } => ({}),
  parse: (json: unknown) => (isFields(json) ? { url: textOf(json.url) } : undefined),
};

/** The address of an expert repository that the agent uses in place of the core's own. */
export class ExpertRepoConfig implements UserArea {
  readonly #agent: Pick<AgentControl, 'workspaceDir' | 'isRunning' | 'restart'>;
  readonly #log: Pick<Log, 'info'>;
  #previousDir: string | undefined;

  constructor(agent: Pick<AgentControl, 'workspaceDir' | 'isRunning' | 'restart'>, log: Pick<Log, 'info'>) {
    this.#agent = agent;
    this.#log = log;
  }

  async enter(): Promise<void> {
    if (this.#previousDir) await this.inheritExpertRepoConfig(this.#previousDir);
    this.#previousDir = this.#agent.workspaceDir();
  }

  async leave(): Promise<void> {}

  /** Returns an empty string for the built-in repository. */
  async readExpertRepoConfig(): Promise<string> {
    const { url = '' } = await this.#open()
      .read()
      .catch(() => FORMAT.initial());
    return url.replace(/\/+$/, '');
  }

  /** Restarts a running agent. */
  async setExpertRepoConfig(config: { url: string }): Promise<void> {
    const url = config.url.trim().replace(/\/+$/, '');
    if (url && !/^https?:\/\/[\w.~:/?#@!$&()*+,;=%-]{1,200}$/.test(url)) {
      throw new Error('仓库地址格式不正确（如 http://repo.example.com:8080），留空 = 内置云端专家仓库');
    }
    await this.#open().change(() => (url ? { url } : {}));
    this.#log.info(url ? `[dovrin] 专家包仓库已指向外部仓库: ${url}` : '[dovrin] 专家包仓库已恢复内置云端适配器');
    if (!this.#agent.isRunning()) return;
    this.#log.info('[dovrin] 重启子进程使专家包仓库地址生效…');
    await this.#agent.restart();
  }

  /** The address belongs to the computer's network, so the next user keeps it unless they have their own. */
  async inheritExpertRepoConfig(previousDir: string): Promise<void> {
    try {
      await mkdir(this.#agent.workspaceDir(), { recursive: true });
      await copyFile(join(previousDir, EXPERT_REPO_FILE), this.#file(), constants.COPYFILE_EXCL);
      this.#log.info('[dovrin] 已从上一份数据根继承专家包仓库配置');
    } catch {
      // There is nothing to inherit, or the user has their own file.
    }
  }

  /** The file is read anew each time, because it may have been written by hand. */
  #open(): StateFile<{ url?: string }> {
    return new StateFile(this.#file(), FORMAT);
  }

  #file(): string {
    return join(this.#agent.workspaceDir(), EXPERT_REPO_FILE);
  }
}
