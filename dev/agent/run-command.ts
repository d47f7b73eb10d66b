import { spawn, type ChildProcess } from 'node:child_process';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';

const OUTPUT_LIMIT = 30_000;
const MAX_CHARACTER_BYTES = 4;

/** Kills the command's process group when stdin closes, which happens when the agent exits. */
const GUARDED_SHELL = `
exec 3<&0 </dev/null
(cat <&3; kill -KILL -$$) >/dev/null 2>&1 &
sh -c "$1" 3<&-
`;

function start(command: string, cwd: string): ChildProcess {
  if (process.platform === 'win32') return spawn(command, { cwd, shell: true, windowsHide: true });
  return spawn('sh', ['-c', GUARDED_SHELL, 'sh', command], { cwd, detached: true });
}

function killAll(child: ChildProcess): void {
  if (!child.pid) return;
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true });
    return;
  }
  try {
    process.kill(-child.pid, 'SIGKILL');
  } catch {
    // Already exited.
  }
}

/** Decodes line by line: cmd prints in the console's code page, while the programs that it starts may print UTF-8. */
function decode(chunks: Buffer[]): string {
  const bytes = Buffer.concat(chunks);
  if (process.platform !== 'win32') return bytes.toString();
  const lines = bytes.toString('latin1').split('\n');
  return lines.map((line) => decodeRuntimeOutput(Buffer.from(line, 'latin1'))).join('\n');
}

export interface CommandResult {
  code: number | null;
  output: string;
}

/** Runs a shell command. Any processes it started are killed before the promise settles. */
export function runCommand(command: string, cwd: string, signal: AbortSignal): Promise<CommandResult> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const child = start(command, cwd);
    const chunks: Buffer[] = [];
    let size = 0;
    const collect = (chunk: Buffer) => {
      if (size < OUTPUT_LIMIT * MAX_CHARACTER_BYTES) chunks.push(chunk);
      size += chunk.length;
    };
    child.stdout!.on('data', collect);
    child.stderr!.on('data', collect);
    const abort = () => killAll(child);
    signal.addEventListener('abort', abort, { once: true });
    child.once('error', reject);
    child.once('exit', () => killAll(child));
    child.once('close', (code) => {
      signal.removeEventListener('abort', abort);
      if (signal.aborted) reject(signal.reason as Error);
      else resolve({ code, output: decode(chunks).slice(0, OUTPUT_LIMIT) });
    });
  });
}
