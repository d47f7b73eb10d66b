// Measures what a user feels. With names, only those measures: npm run bench -- start bridge
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { prepare, root } from './prepare.mjs';

prepare();
await build();
const { build: bundle } = await import('esbuild');
const program = join(root, 'build/dev/bench.js');
await bundle({
  absWorkingDir: root,
  entryPoints: ['tests/bench/main.ts'],
  outfile: program,
  bundle: true,
  platform: 'node',
  format: 'esm',
  packages: 'external',
  sourcemap: true,
  logLevel: 'warning',
});
const child = spawn(process.execPath, ['--enable-source-maps', program, ...process.argv.slice(2)], {
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('exit', (code) => process.exit(code ?? 1));
