import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { isSea } from 'node:sea';
import { fileURLToPath } from 'node:url';
import { debugSetting, isWaitingForDrive } from '#core/base';
import { delay } from '#shared/lib/async';
import { bootstrapApp } from './bootstrap.ts';

/** Long enough for a drive that works. */
const DRIVE_ANSWERS_MS = 300;

const appDir = join(dirname(fileURLToPath(import.meta.url)), '..');

/** An installed application ships its own Node executable, in a directory that contains `appDir`. */
function findInstallDir(): string | undefined {
  const runtimeDir = dirname(process.execPath);
  const appPath = relative(runtimeDir, appDir);
  return appPath.startsWith('..') || isAbsolute(appPath) ? undefined : runtimeDir;
}

/** Overrides for development and tests. Release builds ignore them. */
function debugSettings() {
  const [resourcesDir, installDir, launchScript] = ['RESOURCES_DIR', 'INSTALL_DIR', 'LAUNCH_SCRIPT'].map(debugSetting);
  const [sourceRoot, debugPort] = ['RUNTIME_SOURCE_ROOT', 'DEBUG_PORT'].map(debugSetting);
  return {
    ...(resourcesDir && { resourcesDir }),
    ...(installDir && { installDir }),
    ...(launchScript && { launchScript }),
    ...(sourceRoot && { runtimeSourceRoot: resolve(sourceRoot) }),
    headless: debugSetting('HEADLESS') === '1',
    ...(debugPort && { debugPort: Number(debugPort) }),
  };
}

// PowerShell 7 puts its own modules into this path, and they fail in the Windows PowerShell that drives Office.
if (process.platform === 'win32') delete process.env.PSModulePath;

try {
  await bootstrapApp({
    version: process.env.APP_VERSION ?? '',
    appDir,
    resourcesDir: join(appDir, 'resources'),
    installDir: findInstallDir(),
    // A release's own program needs none.
    launchScript: isSea() ? undefined : process.argv[1],
    isSafeMode: process.argv.includes('--safe-mode'),
    ...debugSettings(),
  });
  // Node would first wait for all its file threads, which can take minutes if a network drive is gone.
  if (isWaitingForDrive()) await delay(DRIVE_ANSWERS_MS);
  if (isWaitingForDrive()) process.kill(process.pid, 'SIGKILL');
  process.exit(0);
} catch (error) {
  console.error('[fatal]', error);
  process.exit(1);
}
