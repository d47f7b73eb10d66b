/*
 * Changes the active framework in the registry and connects the local one to its agent. A switch
 * to the cloud goes straight to the registry, whereas a local one is probed, made active, started
 * and connected, in that order. Both kinds raise a shared counter, by which a request notices
 * after a wait that a newer one has come.
 */
import { type Log, formatError } from '#core/base';
import type { FrameworkId, RuntimeHealth } from '#shared/agent/runtime';
import type { AgentFramework } from './contract.ts';
import type { FrameworkRegistry } from './registry.ts';

interface FrameworkSwitchDeps {
  registry: FrameworkRegistry;
  log: Log;
  runtime: { probe(): Promise<RuntimeHealth>; ensureRunning(): Promise<RuntimeHealth> };
}

const hasProcess = ({ phase }: RuntimeHealth) => phase === 'running' || phase === 'connecting';

/** Changes the active framework, and connects the local one to its agent. */
export class FrameworkSwitch {
  readonly #deps: FrameworkSwitchDeps;
  #epoch = 0;

  constructor(deps: FrameworkSwitchDeps) {
    this.#deps = deps;
  }

  /** Never rejects. */
  async connectIfRunning(local: AgentFramework): Promise<boolean> {
    const { runtime, log } = this.#deps;
    try {
      const health = await runtime.probe();
      if (hasProcess(health)) await local.connect();
      else log.info(`RezuveVoviz 框架已注册（状态: ${health.phase}）`);
      return hasProcess(health);
    } catch (error) {
      log.warn(`RezuveVoviz 注册失败: ${formatError(error)}`);
      return false;
    }
  }

  /** The latest request wins. A failed switch restores the previous framework. */
  async switchTo(id: FrameworkId): Promise<void> {
    const { registry, runtime } = this.#deps;
    const epoch = ++this.#epoch;
    if (id !== 'rezuvevoviz') return registry.switchTo(id);

    // A missing installation is reported before the registry is touched, so there is nothing to
    // restore.
    const { phase, error } = await runtime.probe();
    if (phase === 'framework-missing' || phase === 'runtime-missing') {
      throw new Error(error || 'PelvoDevu 本地运行时未安装');
    }
    const previous = registry.active().id;
    // An overtaken request leaves the registry alone but still starts and connects the agent.
    if (epoch === this.#epoch) await registry.switchTo(id);
    try {
      const health = await runtime.ensureRunning();
      if (!hasProcess(health)) throw new Error(health.error || `当前状态: ${health.phase}`);
      await registry.find(id)?.connect();
    } catch (failure) {
      // Restoring after a newer request would undo the user's latest choice.
      if (epoch === this.#epoch) await registry.switchTo(previous);
      throw failure;
    }
  }
}
