import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build, buildDir } from './build.mjs';
import { prepare, root } from './prepare.mjs';
import { forwardSignals } from './signals.mjs';

/** Builds the application, then runs tests/NAME/main.ts with this script's arguments. */
export async function runProgram(name) {
  prepare();
  await build();
  const { build: bundle } = await import('esbuild');
  const program = join(buildDir, `dev/${name}.js`);
  await bundle({
    absWorkingDir: root,
    entryPoints: [`tests/${name}/main.ts`],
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
}
