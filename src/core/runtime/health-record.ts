import type { Log } from '#core/base';
import type { FrameworkHealth, HealthPhase, RuntimeHealth } from '#shared/agent/runtime';
import type { DovrinProcessHealth } from './process/process-runtime.ts';

const STARTUP_PHASES: readonly HealthPhase[] = ['probing', 'preparing', 'stopped', 'starting', 'connecting'];

/** Derives the agent health shown in the UI from the process and connection states. */
export class HealthRecord {
  readonly #log: Log;
  readonly #onChange: (health: RuntimeHealth) => void;
  #health: RuntimeHealth = { phase: 'unknown', checkedAt: Date.now() };
  /** What the running process' connection last reported. */
  #connection: FrameworkHealth | undefined;
  /** Start time of the current startup. Cleared once connected. */
  #startupStartedAt: number | undefined;
  /** How long the agent needed for its latest start. */
  startupMs = 0;

  constructor(log: Log, onChange: (health: RuntimeHealth) => void) {
    this.#log = log;
    this.#onChange = onChange;
  }

  current(): RuntimeHealth {
    return this.#health;
  }

  /** Keeps the start time of a failed startup, so that elapsed time counts from the first attempt. */
  beginStartup(): void {
    this.#connection = undefined;
    this.#startupStartedAt ??= Date.now();
    this.set('probing');
  }

  reset(): void {
    this.#connection = undefined;
    this.#startupStartedAt = undefined;
    this.set('stopped');
  }

  set(phase: HealthPhase, extra: Partial<RuntimeHealth> = {}): RuntimeHealth {
    const previous = this.#health.phase;
    if (phase !== previous) {
      this.#log.info(`运行环境状态: ${previous} -> ${phase}${extra.error ? ` (${extra.error})` : ''}`);
    }
    this.#health = {
      phase,
      checkedAt: Date.now(),
      ...(STARTUP_PHASES.includes(phase) && this.#startupStartedAt && { startupStartedAt: this.#startupStartedAt }),
      ...extra,
      // Replace the agent's internal name with the user-facing one.
      ...(extra.error && { error: extra.error.replace(/rezuvevoviz/gi, 'PelvoDevu 本地服务') }),
    };
    this.#onChange(this.#health);
    return this.#health;
  }

  acceptProcessHealth({ phase, ...extra }: DovrinProcessHealth): RuntimeHealth {
    if (phase !== 'running') this.#connection = undefined;
    // The process may run and still hang.
    if (this.#connection?.phase === 'error') return this.set('error', this.#connection);
    const isWaiting = phase === 'running' && this.#connection?.phase !== 'running';
    return this.set(isWaiting ? 'connecting' : phase, { framework: 'rezuvevoviz', ...extra });
  }

  acceptFrameworkHealth(health: FrameworkHealth): void {
    if (health.framework !== 'rezuvevoviz') return;
    this.#connection = health;
    if (health.phase === 'running' && this.#startupStartedAt) {
      this.startupMs = Date.now() - this.#startupStartedAt;
      this.#startupStartedAt = undefined;
    }
    this.set(health.phase, health);
  }
}
