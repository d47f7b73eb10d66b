import { spawn } from 'node:child_process';

/** Runs a built program in this terminal, and exits when it does. */
export function runBuilt(program, args) {
  const child = spawn(process.execPath, ['--enable-source-maps', program, ...args], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    // On Windows the console signals the child as well, and `kill` would end it before it has cleaned up.
    process.on(signal, () => process.platform !== 'win32' && child.kill(signal));
  }
  child.on('exit', (code) => process.exit(code ?? 1));
}
