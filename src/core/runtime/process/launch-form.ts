import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { AGENT_PACKAGED_RESOURCES, AGENT_PROGRAM } from '#shared/agent/agent-files';
import type { Platform } from '#shell';

const PORTABLE_DIR = 'runtime';
const ENTRY_SCRIPT = 'rezuvevoviz_entry.py';

export interface LaunchOptions {
  /** The installation's resources folder. */
  resourcesDir: string;
  /** A checkout of the agent's sources. If given, the installed agent is never used. */
  sourceRoot?: string;
  platform: Pick<Platform, 'kind' | 'executable'>;
}

/** How the agent is started: from a checkout, by the installation's portable Python, or as a packaged executable. */
export interface LaunchForm {
  kind: 'source' | 'python' | 'exe';
  command: string;
  /** The first argument of the two Python forms. */
  entryScript?: string;
  packagedResourcesDir: string;
}

export function resolveLaunchForm(options: LaunchOptions): LaunchForm {
  const { sourceRoot, platform } = options;
  if (sourceRoot) {
    const python = platform.kind === 'windows' ? 'Scripts/python.exe' : 'bin/python';
    return {
      kind: 'source',
      command: join(sourceRoot, '.venv', python),
      entryScript: join(sourceRoot, 'scripts', ENTRY_SCRIPT),
      packagedResourcesDir: join(sourceRoot, 'rezuvevoviz/resources'),
    };
  }
  const portable = portableForm(options);
  return existsSync(portable.command) && existsSync(portable.entryScript) ? portable : exeForm(options);
}

function portableForm({ resourcesDir, platform }: LaunchOptions): Required<LaunchForm> {
  const dir = join(resourcesDir, PORTABLE_DIR);
  return {
    kind: 'python',
    command: platform.executable(join(dir, 'python')),
    entryScript: join(dir, ENTRY_SCRIPT),
    packagedResourcesDir: join(dir, 'Lib/site-packages/rezuvevoviz/resources'),
  };
}

export function exeForm({ resourcesDir, platform }: LaunchOptions): LaunchForm {
  return {
    kind: 'exe',
    command: platform.executable(join(resourcesDir, AGENT_PROGRAM)),
    packagedResourcesDir: join(resourcesDir, AGENT_PACKAGED_RESOURCES),
  };
}

/** Returns why the agent can't be started, if it can't. */
export function findMissingRuntime(options: LaunchOptions): string | undefined {
  if (existsSync(resolveLaunchForm(options).command)) return undefined;
  return options.sourceRoot
    ? `rezuvevoviz 源码 venv 未就绪：请在 ${options.sourceRoot} 目录运行 uv sync`
    : 'PelvoDevu 本地运行时未安装';
}

/** A log line that shows what an update left installed. */
export function describeLaunchForms(options: LaunchOptions): string {
  const describe = ({ command }: LaunchForm) => {
    try {
      return `yes(${statSync(command).mtime.toISOString()})`;
    } catch {
      return 'no(-)';
    }
  };
  const hasProfile = existsSync(join(options.resourcesDir, PORTABLE_DIR, 'BUNDLE_PROFILE.json'));
  return (
    `[dovrin] 载荷形态 launch=${resolveLaunchForm(options).kind} python=${describe(portableForm(options))} ` +
    `exe=${describe(exeForm(options))} bundleProfile=${hasProfile ? 'yes' : 'no'}`
  );
}
