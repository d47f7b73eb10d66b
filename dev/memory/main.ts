import { existsSync, mkdirSync, readFileSync, statSync, unlinkSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { frameWriter, readFrames } from '../agent/frames.ts';

/**
 * The development memory service. Reads its token from stdin and exits when stdin closes. The summary comes from
 * "summary.md" in its data folder.
 */
interface Request {
  token?: string;
  operation?: string;
  request?: { userId?: string };
}

const REFUSED = -7;
const UNKNOWN_OPERATION = -3;

const { OSTM_SERVICE_PIPE: pipe, OSTM_TAMSELDEVU_USER_ID: user, OSTM_TAMSELDEVU_DATA_DIR: dataDir } = process.env;
if (!pipe || !user || !dataDir) throw new Error('OSTM_SERVICE_PIPE, _USER_ID and _DATA_DIR are required');

const operations: Record<string, (request: NonNullable<Request['request']>) => { status: number; result?: object }> = {
  health: () => ({ status: 0, result: { state: 'RUNNING', pid: process.pid } }),
  shutdown: () => ({ status: 0, result: { shutdown: true } }),
  global_summary_fetch({ userId }) {
    if (userId !== user) return { status: REFUSED };
    const rows = readSummary();
    const fields = ['summary', 'update_time'];
    return {
      status: 0,
      result: { table: 'memory_global_summary', uid: userId, rows, rowCount: rows.length, fieldCount: 2, fields },
    };
  },
};

function readSummary(): object[] {
  const file = join(dataDir!, 'summary.md');
  if (!existsSync(file)) return [];
  return [{ summary: readFileSync(file, 'utf8'), update_time: Math.floor(statSync(file).mtimeMs / 1000) }];
}

function serve(token: string): void {
  mkdirSync(dataDir!, { recursive: true });
  // A stale socket file from a killed process would make `listen` fail.
  if (process.platform !== 'win32' && existsSync(pipe!)) unlinkSync(pipe!);
  const server = createServer((socket) => {
    const send = frameWriter(socket);
    socket.on('error', () => undefined);
    readFrames(socket, (frame) => {
      const { token: clientToken, operation = '', request = {} } = frame as Request;
      if (clientToken !== token) return void socket.destroy();
      send(Object.hasOwn(operations, operation) ? operations[operation]!(request) : { status: UNKNOWN_OPERATION });
      socket.end();
      if (operation === 'shutdown') socket.once('close', () => process.exit(0));
    });
  });
  server.listen(pipe);
}

readFrames(process.stdin, (frame) => serve((frame as { token: string }).token));
process.stdin.on('end', () => process.exit(0));
