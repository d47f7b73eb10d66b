import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { BUILD_FLAVOR } from '#core/base';
import { bootstrapApp } from './bootstrap.ts';

const appDir = join(dirname(fileURLToPath(import.meta.url)), '..');

/** An installed application ships its own Node executable, in a directory that contains `appDir`. */
function findInstallDir(): string | undefined {
  const runtimeDir = dirname(process.execPath);
  const appPath = relative(runtimeDir, appDir);
  return appPath.startsWith('..') || isAbsolute(appPath) ? undefined : runtimeDir;
}

/** Overrides for development and tests. Release builds ignore them. */
function debugSettings() {
  if (BUILD_FLAVOR !== 'debug') return {};
  const { ZARN_RESOURCES_DIR, ZARN_INSTALL_DIR, ZARN_LAUNCH_SCRIPT, ZARN_HEADLESS, ZARN_DEBUG_PORT } = process.env;
  const { ZARN_RUNTIME_SOURCE_ROOT } = process.env;
  return {
    ...(ZARN_RESOURCES_DIR && { resourcesDir: ZARN_RESOURCES_DIR }),
    ...(ZARN_INSTALL_DIR && { installDir: ZARN_INSTALL_DIR }),
    ...(ZARN_LAUNCH_SCRIPT && { launchScript: ZARN_LAUNCH_SCRIPT }),
    ...(ZARN_RUNTIME_SOURCE_ROOT && { runtimeSourceRoot: resolve(ZARN_RUNTIME_SOURCE_ROOT) }),
    headless: ZARN_HEADLESS === '1',
    ...(ZARN_DEBUG_PORT && { debugPort: Number(ZARN_DEBUG_PORT) }),
  };
}

try {
  await bootstrapApp({
    version: process.env.APP_VERSION ?? '',
    appDir,
    resourcesDir: join(appDir, 'resources'),
    installDir: findInstallDir(),
    launchScript: process.argv[1]!,
    isSafeMode: process.argv.includes('--safe-mode'),
    headless: false,
    ...debugSettings(),
  });
  process.exit(0);
} catch (error) {
  console.error('[fatal]', error);
  process.exit(1);
}
