import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createInterface } from 'node:readline';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import type { ProxyAnswer, ProxyQuestion } from './helper/protocol.ts';
import { startHelper } from './start-helper.ts';

const TIMEOUT_MS = 20_000;
/** While the script is unreachable, as a company's is at home, each new address would cost the user the whole timeout. */
const UNREACHABLE_TIMEOUT_MS = 1000;

/**
 * Runs proxy scripts in a process of its own. Windows can take minutes over an unreachable one, and nothing can interrupt
 * it: in this process, a few such calls would hold up all file access, and the exit.
 */
export class ProxyScripts {
  readonly #waiting = new Map<number, (answer: ProxyAnswer) => void>();
  #helper: ChildProcessWithoutNullStreams | undefined;
  #lastId = 0;
  #timeoutMs = TIMEOUT_MS;

  /** Returns the proxy's setting for the URL, or undefined for a direct connection. Rejects if the script can't be run. */
  async run(script: string, url: string): Promise<string | undefined> {
    const running = this.#ask(script, url).then(({ proxy, error }) => {
      if (error) throw new Error(error);
      // Also if the answer comes too late for this URL.
      this.#timeoutMs = TIMEOUT_MS;
      return proxy;
    });
    try {
      return await withTimeout(running, this.#timeoutMs, throwTimeout(`the proxy script at ${script} takes too long`));
    } catch (error) {
      this.#timeoutMs = UNREACHABLE_TIMEOUT_MS;
      throw error;
    }
  }

  async #ask(script: string, url: string): Promise<ProxyAnswer> {
    const helper = (this.#helper ??= this.#start());
    const id = ++this.#lastId;
    const answer = new Promise<ProxyAnswer>((resolve) => this.#waiting.set(id, resolve));
    const question: ProxyQuestion = { id, script, url };
    helper.stdin.write(`${JSON.stringify(question)}\n`);
    return answer;
  }

  #start(): ChildProcessWithoutNullStreams {
    const helper = startHelper({ answersProxies: true });
    createInterface(helper.stdout).on('line', (line) => {
      const answer = JSON.parse(line) as ProxyAnswer;
      this.#answer(answer.id, answer);
    });
    const end = (error: string) => {
      this.#helper = undefined;
      for (const id of this.#waiting.keys()) this.#answer(id, { id, error });
    };
    helper.on('error', ({ message }) => end(message));
    helper.on('exit', (code) => end(`the proxy script's process ended with code ${code}`));
    return helper;
  }

  #answer(id: number, answer: ProxyAnswer): void {
    this.#waiting.get(id)?.(answer);
    this.#waiting.delete(id);
  }
}
