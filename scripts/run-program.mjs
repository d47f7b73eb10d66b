// Builds the application, then runs tests/NAME/main.ts: node scripts/run-program.mjs NAME ARGUMENTS…
import { join } from 'node:path';
import { build, buildDir } from './build.mjs';
import { prepare, root } from './prepare.mjs';
import { runBuilt } from './run-built.mjs';

const [name, ...args] = process.argv.slice(2);
prepare();
await build();
/**
 * Imported here and not at the top, because static imports load before prepare() has run.
 */
const { build: bundle } = await import('esbuild');
const program = join(buildDir, `dev/${name}.js`);
// Packages stay external, so the bundle imports them at run time and Node must find them from the
// output file's folder.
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
runBuilt(program, args);
