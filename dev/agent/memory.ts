import { spawn } from 'node:child_process';
import { frameWriter } from './frames.ts';
import { log } from './log.ts';

const RESTART_MS = 1000;

/** Keeps the memory program running for as long as this process does. */
export function startMemory(token: string): void {
  const { OSTM_SERVICE_EXE: program, OSTM_SERVICE_AUTOSTART: isWanted, OSTM_SERVICE_CWD: cwd } = process.env;
  if (!program || isWanted !== '1') return;
  const child = spawn(program, { cwd, stdio: ['pipe', 'ignore', 'inherit'], windowsHide: true });
  child.stdin.on('error', () => undefined);
  child.on('error', (error) => log(`memory: ${error.message}`));
  // One that was asked to end stays down.
  child.on('exit', (code) => code !== 0 && setTimeout(() => startMemory(token), RESTART_MS));
  frameWriter(child.stdin)({ token });
}
