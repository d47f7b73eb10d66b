// Like `npm start`, but rebuilds and restarts the application whenever a source file changes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { prepare, root } from './prepare.mjs';

const DEBOUNCE_MS = 200;

prepare();
let child;
let timer;
let restarting = Promise.resolve();

async function stop({ kill = true } = {}) {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, 'exit');
  if (kill) child.kill();
  await exited;
}

/** A failed build ends only that process, so the next change tries again. */
async function restart() {
  await stop();
  child = spawn(process.execPath, ['scripts/start.mjs'], { cwd: root, stdio: 'inherit' });
}

for (const folder of ['src', 'dev']) {
  watch(join(root, folder), { recursive: true }, (_event, file) => {
    if (/\.test\.tsx?$/.test(file ?? '')) return;
    clearTimeout(timer);
    timer = setTimeout(() => (restarting = restarting.then(restart)), DEBOUNCE_MS);
  });
}
// On Windows the console signals the child as well, and `kill` would end it before it has cleaned up.
const quit = () => void stop({ kill: process.platform !== 'win32' }).then(() => process.exit(0));
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);
await restart();
