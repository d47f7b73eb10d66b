/*
 * Bundles `main.ts`, starts it in Node under Wine and sends it functions as source text over a
 * local socket, one JSON object per line. Each request carries a number that comes back in the
 * reply and finds the waiting promise, so calls may overlap. Arguments and results must survive
 * JSON, and a function loses the variables around it. Destroying the socket also ends the other
 * process, which exits when its connection closes.
 */
import { once } from 'node:events';
import { symlink } from 'node:fs/promises';
import { type AddressInfo, type Socket, createServer } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build } from 'esbuild';
import type { Platform } from '#shell';
import type { Wine } from '../wine.ts';

const ROOT = join(import.meta.dirname, '../../..');
const FOLDER = 'C:\\platform';

interface Reply {
  id: number;
  result?: unknown;
  error?: string;
}

/** The Windows platform in a Node process under Wine, where it calls the real Windows interfaces. */
export class WindowsPlatform {
  readonly #socket: Socket;
  readonly #waiting = new Map<number, (reply: Reply) => void>();
  #lastId = 0;

  private constructor(socket: Socket) {
    this.#socket = socket;
    createInterface(socket).on('line', (line) => {
      const reply = JSON.parse(line) as Reply;
      this.#waiting.get(reply.id)?.(reply);
      this.#waiting.delete(reply.id);
    });
  }

  static async start(wine: Wine, env: NodeJS.ProcessEnv = {}): Promise<WindowsPlatform> {
    await build({
      absWorkingDir: ROOT,
      entryPoints: [join(import.meta.dirname, 'main.ts')],
      outfile: wine.linuxPath(`${FOLDER}\\core\\main.mjs`),
      bundle: true,
      platform: 'node',
      format: 'esm',
      packages: 'external',
      define: { 'process.env.BUILD_FLAVOR': '"debug"' },
      logLevel: 'error',
    });
    // The platform starts some of its calls in programs of the build.
    const workers = join(ROOT, process.env.ZARN_BUILD_DIR ?? 'build', 'workers');
    // A second start in the same installation finds this link in place already, and the ignored
    // error lets it go on.
    await symlink(workers, wine.linuxPath(`${FOLDER}\\workers`)).catch(() => undefined);
    await symlink(join(ROOT, 'node_modules'), wine.linuxPath(`${FOLDER}\\node_modules`)).catch(() => undefined);
    const listener = createServer();
    await once(listener.listen(0, '127.0.0.1'), 'listening');
    // Waits for the event from before the program starts, so that a quick connection can't be
    // missed.
    const connected = once(listener, 'connection');
    const { port } = listener.address() as AddressInfo;
    wine.start(['C:\\node\\node.exe', `${FOLDER}\\core\\main.mjs`, String(port)], env);
    const [socket] = (await connected) as [Socket];
    // Stops further connections, while the accepted one stays open.
    listener.close();
    return new WindowsPlatform(socket);
  }

  /** Runs the function under Wine. It can use only its parameters and Node's globals, as with a browser's page. */
  async evaluate<Result, Argument = undefined>(
    run: (platform: Platform, argument: Argument) => Result | Promise<Result>,
    argument?: Argument,
  ): Promise<Result> {
    const id = ++this.#lastId;
    const { result, error } = await new Promise<Reply>((resolve) => {
      this.#waiting.set(id, resolve);
      this.#socket.write(`${JSON.stringify({ id, source: run.toString(), argument })}\n`);
    });
    // Only the message crosses the socket, so the stack of this error is that of the caller's
    // side.
    if (error !== undefined) throw new Error(error);
    return result as Result;
  }

  dispose(): void {
    this.#socket.destroy();
  }
}
