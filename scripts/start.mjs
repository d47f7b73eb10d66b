// Opens the application with the development cloud and agent.
import { join } from 'node:path';
import { build, buildDir } from './build.mjs';
import { prepare } from './prepare.mjs';
import { runBuilt } from './run-built.mjs';

const { DISPLAY, WAYLAND_DISPLAY, ZARN_HEADLESS } = process.env;
// On Linux an X11 or a Wayland display is enough, and any non-empty ZARN_HEADLESS skips the check.
// It comes before the build so that it fails at once.
if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY && !ZARN_HEADLESS) {
  console.error('PelvoDevu needs a display: run it in a desktop session, or set ZARN_HEADLESS=1.');
  process.exit(1);
}
prepare();
await build();
runBuilt(join(buildDir, 'dev/start.js'), process.argv.slice(2));
