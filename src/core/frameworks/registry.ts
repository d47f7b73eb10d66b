import type { FrameworkId, FrameworkListItem } from '#shared/agent/runtime';
import type { AgentFramework } from './contract.ts';
import { FrameworkError } from './errors.ts';

/** Holds the registered frameworks and tracks the active one, which receives new tasks. */
export class FrameworkRegistry {
  readonly #frameworks = new Map<FrameworkId, AgentFramework>();
  readonly #listeners = new Set<(id: FrameworkId) => void>();
  #activeId: FrameworkId | undefined;

  /** Replaces any framework with the same id. The first one registered becomes active. */
  register(framework: AgentFramework): void {
    this.#frameworks.set(framework.id, framework);
    this.#activeId ??= framework.id;
  }

  /** If it was active, the first remaining framework takes its place. */
  unregister(id: FrameworkId): void {
    this.#frameworks.delete(id);
    if (this.#activeId === id) [this.#activeId] = this.#frameworks.keys();
  }

  find(id: FrameworkId): AgentFramework | undefined {
    return this.#frameworks.get(id);
  }

  list(): FrameworkListItem[] {
    return [...this.#frameworks.values()].map(({ id, label }) => ({ id, label, active: id === this.#activeId }));
  }

  active(): AgentFramework {
    if (!this.#activeId) throw new FrameworkError('没有已注册的框架', 'NO_FRAMEWORK');
    return this.#get(this.#activeId);
  }

  async switchTo(id: FrameworkId): Promise<void> {
    const next = this.#get(id);
    if (id === this.#activeId) return;
    const previous = this.#activeId ? this.#frameworks.get(this.#activeId) : undefined;
    this.#activeId = next.id;
    for (const listener of this.#listeners) listener(id);

    // The local agent stays connected alongside the cloud, and a busy framework is left to finish its turns.
    const leavesLocal = previous?.id === 'rezuvevoviz' && id === 'cloud';
    if (!previous || leavesLocal || previous.hasActiveRun()) return;
    await previous.disconnect().catch(() => undefined);
  }

  onActiveChange(listener: (id: FrameworkId) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #get(id: FrameworkId): AgentFramework {
    const framework = this.#frameworks.get(id);
    if (!framework) throw new FrameworkError(`框架未注册: ${id}`, 'NO_FRAMEWORK');
    return framework;
  }
}
