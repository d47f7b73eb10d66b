// Runs the benchmarks, or only the named ones: npm run bench -- start bridge
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build, buildDir } from './build.mjs';
import { prepare, root } from './prepare.mjs';
import { forwardSignals } from './signals.mjs';

prepare();
await build();
const { build: bundle } = await import('esbuild');
const program = join(buildDir, 'dev/bench.js');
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
forwardSignals(child);
child.on('exit', (code) => process.exit(code ?? 1));
