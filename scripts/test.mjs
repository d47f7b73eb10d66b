// Runs every check, the fastest first, and stops at the first that fails.
import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { prepare, root } from './prepare.mjs';

prepare();

/** The JavaScript entry of a package's command. Running it with Node needs no shell, so paths may contain spaces. */
function tool(packageName, command = packageName) {
  const folder = join(root, 'node_modules', packageName);
  const { bin } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  return join(folder, typeof bin === 'string' ? bin : bin[command]);
}

function check(title, ...args) {
  console.log(`\n— ${title}`);
  const { status } = spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
}

if (process.argv.includes('--windows')) {
  check('Build', 'scripts/build.mjs');
  check('Journeys under Wine', tool('vitest'), 'run', '--project', 'windows', '--reporter', 'verbose');
  process.exit(0);
}

check('Format', tool('oxfmt'), '--check');
check('Layers', 'scripts/layers/main.mjs');
check('Types', tool('typescript', 'tsc'), '--noEmit', '-p', '.');
check('Linter', tool('oxlint'), '--type-aware', '--deny-warnings');
check('Dead code', tool('knip'));
if (!process.argv.includes('--static')) {
  check('Unit tests', tool('vitest'), 'run', '--project', 'unit');
  check('Build', 'scripts/build.mjs');
  check('Journeys', tool('vitest'), 'run', '--project', 'journeys');
}
