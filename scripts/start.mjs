// Opens the application with the development cloud and agent.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build, buildDir } from './build.mjs';
import { prepare, root } from './prepare.mjs';
import { forwardSignals } from './signals.mjs';

const { DISPLAY, WAYLAND_DISPLAY, ZARN_HEADLESS } = process.env;
if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY && !ZARN_HEADLESS) {
  console.error('PelvoDevu needs a display: run it in a desktop session, or set ZARN_HEADLESS=1.');
  process.exit(1);
}
prepare();
await build();
const child = spawn(
  process.execPath,
  ['--enable-source-maps', join(buildDir, 'dev/start.js'), ...process.argv.slice(2)],
  {
    cwd: root,
    stdio: 'inherit',
  },
);
forwardSignals(child);
child.on('exit', (code) => process.exit(code ?? 1));
