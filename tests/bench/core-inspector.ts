import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { type PageTools, attachTo } from './page-tools.ts';
import { type OpenWindow, openApplication } from './windows.ts';

export interface InspectedApplication extends OpenWindow {
  /** Detach it before you close the window: an attached inspector would keep the core from exiting. */
  core: PageTools;
}

/** Opens the application and attaches to the inspector of its core. */
export async function openInspected(computer: TestComputer): Promise<InspectedApplication> {
  const inspectPort = await findFreePort();
  const window = await openApplication(computer, { NODE_OPTIONS: `--inspect-port=${inspectPort}` });
  // The core opens its inspector on this signal.
  process.kill(computer.pid, 'SIGUSR1');
  return { ...window, core: await attachToCore(inspectPort) };
}

async function attachToCore(port: number): Promise<PageTools> {
  for (;;) {
    const targets = await fetch(`http://127.0.0.1:${port}/json/list`)
      .then((reply) => reply.json())
      .catch(() => []);
    const [core] = targets as { webSocketDebuggerUrl: string }[];
    if (core) return attachTo(core.webSocketDebuggerUrl);
    await delay(50);
  }
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}
