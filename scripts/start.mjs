// Opens the application with the small cloud and the development agent beside it.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { prepare, root } from './prepare.mjs';

prepare();
await build();
const child = spawn(process.execPath, ['--enable-source-maps', join(root, 'build/dev/start.js')], {
  cwd: root,
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('exit', (code) => process.exit(code ?? 1));
