// Every check: types, linter, unit tests, then the journeys through the running program.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { prepare, root } from './prepare.mjs';

prepare();
const bin = (name) => join(root, 'node_modules/.bin', process.platform === 'win32' ? `${name}.cmd` : name);

function check(title, command, args) {
  console.log(`\n— ${title}`);
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  if (status !== 0) process.exit(status ?? 1);
}

check('Types', bin('tsc'), ['--noEmit', '-p', '.']);
check('Linter', bin('oxlint'), ['--deny-warnings']);
check('Unit tests', bin('vitest'), ['run', '--project', 'unit']);
check('Build', process.execPath, ['scripts/build.mjs']);
check('Journeys', bin('vitest'), ['run', '--project', 'journeys']);
