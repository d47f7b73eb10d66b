import { type ChildProcess, execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { vi } from 'vitest';

const PROGRAMS = ['Xvfb', 'openbox', 'xdotool', 'xwininfo', 'xprop', 'trayer', 'yad'];

/** Whether journeys in a real window run. Where the programs are required, they run and fail without them. */
export const canShowWindows =
  process.platform === 'linux' &&
  (process.env.ZARN_REQUIRE_PROGRAMS === '1' ||
    PROGRAMS.every((name) => spawnSync('sh', ['-c', `command -v ${name}`]).status === 0));

/** A virtual display with a window manager, for what a headless browser doesn't have. */
export class Screen {
  readonly #programs: ChildProcess[] = [];
  display = '';

  async start(): Promise<void> {
    const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1920x1080x24'], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    this.#programs.push(server);
    this.display = `:${String((await once(server.stdout, 'data'))[0]).trim()}`;
    this.launch('openbox');
    await vi.waitUntil(async () => (await this.run('xprop', '-root')).includes('_NET_SUPPORTING_WM_CHECK'), 20_000);
  }

  launch(program: string, ...args: string[]): void {
    this.#programs.push(spawn(program, args, { stdio: 'ignore', env: this.#env() }));
  }

  async run(program: string, ...args: string[]): Promise<string> {
    return (await promisify(execFile)(program, args, { env: this.#env() })).stdout;
  }

  xdotool(command: string): Promise<string> {
    return this.run('xdotool', ...command.split(' '));
  }

  /** The size of the focused window, such as "716x690". */
  async activeSize(): Promise<string | undefined> {
    const geometry = await this.xdotool('getactivewindow getwindowgeometry').catch(() => '');
    return /Geometry: (\S+)/.exec(geometry)?.[1];
  }

  dispose(): void {
    for (const program of this.#programs.reverse()) program.kill();
  }

  #env(): NodeJS.ProcessEnv {
    return { ...process.env, DISPLAY: this.display };
  }
}
