import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { RuntimeLayouts } from '../runtimes.ts';

export const LINUX_RUNTIMES: RuntimeLayouts = {
  node: {
    archive: 'node/node-linux.tar.gz',
    outerFolders: 1,
    programs: { node: 'bin/node', npm: 'bin/npm', npx: 'bin/npx', npmCli: 'lib/node_modules/npm/bin/npm-cli.js' },
    required: ['bin/node'],
    path: ['bin'],
  },
  git: {
    archive: 'git/git-linux.tar.gz',
    outerFolders: 1,
    programs: { git: 'bin/git', bash: 'bin/bash' },
    required: ['bin/git', 'bin/bash'],
    path: ['bin'],
  },
  python: {
    archive: 'python/python-standalone.tar.gz',
    outerFolders: 1,
    programs: { python: 'bin/python', python3: 'bin/python3' },
    required: ['bin/python', 'bin/pip'],
    path: ['bin'],
  },
  venv: {
    python: 'bin/python',
    async sitePackages(folder) {
      const versions = await readdir(join(folder, 'lib')).catch(() => []);
      return versions.map((version) => join(folder, 'lib', version, 'site-packages'));
    },
  },
  pathVariable: () => 'PATH',
};
