/*
 * Runs asynchronous work so that the caller's signal, a deadline or `abortAll` can end it. Each
 * run has its own controller, and whoever aborts it supplies the error that `run` then throws. The
 * work receives the signal to stop itself, but `run` doesn't wait for it to do so. The set of
 * active controllers is what links `abortAll` to the runs in progress.
 */
import { Deadline } from '#shared/lib/deadline';
import { ConnectorMcpError, type McpCallOptions } from '../collaborators.ts';
import { fail, mcpError } from './errors.ts';
import { isTimeout } from './values.ts';

export const DEFAULT_TIMEOUT_MS = 30_000;

/** Bounds work by a timeout and a signal, and turns every failure into a `ConnectorMcpError`. */
export class Operations {
  readonly #active = new Set<AbortController>();
  readonly #timeoutMs: number;

  constructor(timeoutMs = DEFAULT_TIMEOUT_MS) {
    this.#timeoutMs = timeoutMs;
  }

  /** Rejects as soon as it is aborted, even if `work` is still waiting. */
  async run<T>(options: McpCallOptions, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const { signal: callerSignal, timeoutMs = this.#timeoutMs } = options;
    if (!isTimeout(timeoutMs)) fail('INVALID_CONFIGURATION');
    if (callerSignal?.aborted) fail('MCP_ABORTED');
    const controller = new AbortController();
    const { signal } = controller;
    const abort = () => controller.abort(mcpError('MCP_ABORTED'));
    const aborted = new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    const deadline = new Deadline(timeoutMs, () => controller.abort(mcpError('MCP_TIMEOUT')));
    callerSignal?.addEventListener('abort', abort);
    this.#active.add(controller);
    try {
      return await Promise.race([aborted, work(signal)]);
    } catch (error) {
      // Aborted work often fails with an error of its own, so the reason of the abort goes first.
      // A timeout thus stays `MCP_TIMEOUT` and doesn't become `MCP_CONNECT_FAILED`.
      signal.throwIfAborted();
      throw error instanceof ConnectorMcpError ? error : mcpError('MCP_CONNECT_FAILED', { cause: error });
    } finally {
      deadline.clear();
      // A caller may use one signal for many runs, which would otherwise gather a listener from
      // each.
      callerSignal?.removeEventListener('abort', abort);
      this.#active.delete(controller);
    }
  }

  abortAll(): void {
    for (const controller of this.#active) controller.abort(mcpError('MCP_ABORTED'));
  }
}
