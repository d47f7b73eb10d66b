/*
 * Describes the Windows layout of the Node, Git and Python archives and of virtual environments as
 * data for the shared runtime code, and finds the PATH variable and the system's tar.
 */
import { join } from 'node:path';
import type { RuntimeLayouts } from '../runtimes.ts';
import { systemProgram } from './system-program.ts';

export const WINDOWS_RUNTIMES: RuntimeLayouts = {
  node: {
    archive: 'node/node-win.zip',
    outerFolders: 1,
    programs: { node: 'node.exe', npm: 'npm.cmd', npx: 'npx.cmd', npmCli: 'node_modules/npm/bin/npm-cli.js' },
    required: ['node.exe'],
    path: ['.'],
  },
  git: {
    archive: 'git/PortableGit.zip',
    outerFolders: 3,
    programs: { git: 'cmd/git.exe', bash: 'bin/bash.exe' },
    required: ['cmd/git.exe', 'bin/bash.exe'],
    path: ['cmd', 'bin'],
  },
  python: {
    archive: 'python/python-standalone.tar.gz',
    outerFolders: 1,
    programs: { python: 'python.exe', python3: 'python3.exe' },
    required: ['python.exe', 'Lib/os.py', 'Lib/encodings/__init__.py', 'Lib/site-packages/pip/__init__.py'],
    path: ['.', 'Scripts'],
  },
  venv: { python: 'Scripts/python.exe', sitePackages: async (folder) => [join(folder, 'Lib/site-packages')] },
  // Windows usually spells it "Path", and a copied environment is a plain object with
  // case-sensitive names. Writing to "PATH" there would add a second variable instead of changing
  // the first.
  pathVariable: (env) => Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH',
};

/** Uses the system's tar, because another one on PATH may not support ZIP. */
export function tarProgram(env: NodeJS.ProcessEnv): string {
  return systemProgram('System32\\tar.exe', env);
}
