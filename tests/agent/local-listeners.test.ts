import { readFile, readdir, readlink } from 'node:fs/promises';
import { type RequestOptions, request } from 'node:http';
import { connect } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { beforeAll, expect, test } from 'vitest';
import { encodeFrame } from '#shared/lib/frame-codec';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

/** Some servers keep waiting for more data after input they can't parse. */
const RESPONSE_TIMEOUT_MS = 1000;

setUpJourney();
beforeAll(async () => {
  await startTask(page, '你好');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

type Address = { host: string; port: number } | { socketPath: string };

interface Listener {
  program: string;
  address: Address;
}

/** Returns every port and socket that the app and the agent's processes listen on. */
async function findListeners(): Promise<Listener[]> {
  const owners = new Map<string, string>();
  for (const { pid, command } of processesOf(computer.dir)) {
    // Skip the browser: its debugging port is only open in tests.
    if (/--type=|--user-data-dir/.test(command)) continue;
    for (const file of await readdir(`/proc/${pid}/fd`).catch(() => [])) {
      const target = await readlink(`/proc/${pid}/fd/${file}`).catch(() => '');
      const inode = /^socket:\[(\d+)\]$/.exec(target)?.[1];
      if (inode) owners.set(inode, command);
    }
  }
  const rows = async (file: string) =>
    (await readFile(file, 'utf8')).split('\n').map((line) => line.trim().split(/\s+/));
  const ports = (await rows('/proc/net/tcp')).filter((row) => row[3] === '0A');
  // Listening Unix sockets.
  const sockets = (await rows('/proc/net/unix')).filter((row) => row[3] === '00010000' && row[7]);
  const found: [inode: string, address: Address][] = [
    ...ports.map((row): [string, Address] => [row[9]!, readPort(row[1]!)]),
    ...sockets.map((row): [string, Address] => [row[6]!, { socketPath: row[7]! }]),
  ];
  return found.flatMap(([inode, address]) => {
    const program = owners.get(inode);
    return program ? [{ program, address }] : [];
  });
}

function readPort(text: string): Address {
  const [host, port] = text.split(':');
  const bytes = [...Buffer.from(host!, 'hex')].reverse();
  return { host: bytes.join('.'), port: Number.parseInt(port!, 16) };
}

/** The phone relay refuses a client by accepting the upgrade and closing with code 4001. */
const isUnauthorizedClose = (frame: Buffer) => frame.length >= 4 && frame[0] === 0x88 && frame.readUInt16BE(2) === 4001;

/** Resolves with the HTTP status, or 0 if there is no response. */
function requestStatus(options: RequestOptions): Promise<number> {
  return new Promise((resolve) => {
    const attempt = request({ timeout: RESPONSE_TIMEOUT_MS, ...options }, (response) =>
      resolve(response.resume().statusCode ?? 0),
    );
    attempt.on('upgrade', (response, socket, head) => {
      const settle = (frame: Buffer) => {
        socket.destroy();
        resolve(isUnauthorizedClose(frame) ? 401 : (response.statusCode ?? 0));
      };
      if (head.length > 0) return settle(head);
      socket.once('data', settle).setTimeout(RESPONSE_TIMEOUT_MS, () => settle(head));
    });
    attempt.on('timeout', () => attempt.destroy());
    attempt.on('error', () => resolve(0));
    attempt.end();
  });
}

async function sendFrames(address: Address, frames: object[]): Promise<string> {
  const socket = connect('socketPath' in address ? { path: address.socketPath } : address);
  socket.on('error', () => undefined);
  socket.setTimeout(RESPONSE_TIMEOUT_MS, () => socket.destroy());
  for (const frame of frames) socket.write(encodeFrame(frame));
  return String(await buffer(socket).catch(() => ''));
}

test.runIf(process.platform === 'linux')('every local port and socket rejects unauthenticated clients', async () => {
  const listeners = await findListeners();
  // Model, memory, skills, uploads, billing, plug-ins, the page and the agent's own channels.
  expect(listeners.length).toBeGreaterThanOrEqual(13);
  const authorization = `Bearer ${'0'.repeat(52)}`;
  const upgrade = {
    connection: 'Upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': Buffer.alloc(16).toString('base64'),
  };
  const paths = ['/', '/v1/models', '/behavior/events', '/mcp/run', '/bridge'];
  const headerSets = [{}, { authorization }, { ...upgrade, authorization }];
  const token = 'guessed';
  const frames = [
    { type: 'auth', token },
    { token, operation: 'health', request: {} },
    { type: 'req', id: '1', method: 'cron.job.list', request_id: '1', params: {} },
  ];
  for (const { program, address } of listeners) {
    const requests = paths.flatMap((path) => headerSets.map((headers) => requestStatus({ ...address, path, headers })));
    const [reply, ...statuses] = await Promise.all([sendFrames(address, frames), ...requests]);
    expect([0, 401, 403, 404, 426], program).toEqual(expect.arrayContaining(statuses));
    // "shown" is the reply to a second instance after the existing window was raised.
    expect(reply, program).toMatch(/^(?:HTTP\/1\.1 400 .*|shown|.*连接器命令通道已失效.*)?$/s);
  }
});
