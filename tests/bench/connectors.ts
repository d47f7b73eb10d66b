/*
 * Installs a signed sample connector with a test manager, and compares calls through its shim with
 * direct runs of its tool. A second connector, with 100 MB of added data, then shows how long an
 * install and a call block the event loop. The manager shares this process with the monitor, which
 * is why its blocking can be seen here at all.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { promisify } from 'node:util';
import { delay } from '#shared/lib/async';
import { packConnector } from '../../dev/connectors/pack.ts';
import { TEXT_TOOLS } from '../../dev/connectors/samples.ts';
import { createSigningKey } from '../../dev/connectors/signing-key.ts';
import { createTestManager } from '../../src/core/connectors/testing/manager.ts';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';

const CALLS = 20;
const CHECKS = 3;
const LARGE_BYTES = 100 * 1024 * 1024;

/** Measures the connector manager in this process, with real shims and programs. */
export async function measureConnectors(computer: TestComputer): Promise<Row[]> {
  const dir = mkdtempSync(join(computer.dir, 'connectors-'));
  const key = createSigningKey();
  const { manager, offer, call, entry, base } = createTestManager(dir, { trustKeys: [key.trusted] });
  const { id } = TEXT_TOOLS;
  offer(id, packConnector(TEXT_TOOLS, key));
  await manager.install(id);

  const shim = join(base, 'bin', `znw-${id}`);
  // The entry is read after the installation, which the assertion relies on.
  const tool = join(base, 'packages', entry(id)!.directory, 'tool.cjs');
  const calls = { figures: [] as number[], floors: [] as number[] };
  for (let run = 0; run < CALLS; run += 1) {
    calls.floors.push(await timeOf(process.execPath, [tool]));
    // Windows can't run a .cmd file as a program, so cmd.exe starts the shim there. Its own start
    // is part of the figure.
    calls.figures.push(
      await (process.platform === 'win32' ? timeOf('cmd.exe', ['/c', `${shim}.cmd`]) : timeOf(shim, [])),
    );
  }

  // Random bytes don't compress, so the package stays large.
  const large = { ...TEXT_TOOLS, id: 'large', files: { ...TEXT_TOOLS.files, 'data.bin': randomBytes(LARGE_BYTES) } };
  offer('large', packConnector(large, key));
  const installing = await longestBlock(() => manager.install('large'));
  const checks = { figures: [] as number[], floors: [] as number[] };
  for (let run = 0; run < CHECKS; run += 1) {
    // An idle wait shows how late the loop's timers are without any work.
    checks.floors.push(await longestBlock(() => delay(200)));
    checks.figures.push(await longestBlock(() => call('large', 'version')));
  }
  manager.invalidateSession();
  rmSync(dir, { recursive: true });

  // The install runs once and has a single figure, but shares the three floors of the calls.
  const blocking = { unit: 'ms', floor: 'an idle loop', floors: checks.floors, aim: { figure: 50 } } as const;
  return [
    {
      what: 'Connector: a call through its shim',
      unit: 'ms',
      ...calls,
      floor: 'the tool itself',
      aim: { timesFloor: 2.5 },
    },
    { what: 'Connector of 100 MB: longest block, install', ...blocking, figures: [installing] },
    { what: 'Connector of 100 MB: longest block, call', ...blocking, figures: checks.figures },
  ];
}

async function timeOf(program: string, args: string[]): Promise<number> {
  const startedAt = performance.now();
  // A program that exits with an error rejects the promise, so a failed call ends the measurement
  // instead of counting as a fast one.
  await promisify(execFile)(program, [...args, 'count', 'text']);
  return performance.now() - startedAt;
}

async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // The monitor misses a block before its first tick and after its last.
  await delay(5);
  await work();
  await delay(5);
  delays.disable();
  // The histogram counts in nanoseconds: 50,000,000 are 50 ms.
  return delays.max / 1e6;
}
