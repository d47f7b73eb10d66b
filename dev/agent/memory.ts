import { spawn } from 'node:child_process';
import { programCommand } from '#shared/agent/program-command';
import { frameWriter } from './frames.ts';
import { log } from './log.ts';

const RESTART_MS = 1000;

/** Starts the memory service and restarts it after a crash. It exits with this process. */
export function startMemory(token: string): void {
  const { OSTM_SERVICE_EXE: program, OSTM_SERVICE_AUTOSTART: autostart, OSTM_SERVICE_CWD: cwd } = process.env;
  if (!program || autostart !== '1') return;
  const child = spawn(...programCommand(program), { cwd, stdio: ['pipe', 'ignore', 'inherit'], windowsHide: true });
  child.stdin.on('error', () => undefined);
  child.on('error', (error) => log(`memory: ${error.message}`));
  // Don't restart after a clean shutdown.
  child.on('exit', (code) => code !== 0 && setTimeout(() => startMemory(token), RESTART_MS));
  frameWriter(child.stdin)({ token });
}
