// Bundles the core, page scripts, renderer and development programs into build/, or into ZARN_BUILD_DIR if set.
import { createHash } from 'node:crypto';
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { prepare, root } from './prepare.mjs';
import { writeSkillsManifest } from './skills-manifest.mjs';

/** Native or rarely used packages, which are loaded from node_modules on first use. */
const LATE_PACKAGES = ['@lydell/node-pty', '@photostructure/sqlite', 'koffi', 'mediabunny'];
/** Bundled CommonJS packages need `require` for the built-in modules. */
const REQUIRE_FOR_PACKAGES = `import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);`;

const buildName = process.env.ZARN_BUILD_DIR ?? 'build';
// The folder is deleted before each build, so it must never be the root or a source folder.
if (!/^build(-[\w.-]+)?$/.test(buildName)) throw new Error('ZARN_BUILD_DIR must be "build" or "build-NAME"');
export const buildDir = join(root, buildName);

/** A debug build keeps the digest of its sources, by which the journeys notice that it is out of date. */
export const digestFile = join(buildDir, 'dev/sources.sha256');

export function digestSources() {
  const hash = createHash('sha256');
  for (const folder of ['dev', 'resources', 'src']) {
    const entries = readdirSync(join(root, folder), { recursive: true, withFileTypes: true });
    const files = entries.filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name));
    for (const path of files.map(({ parentPath, name }) => join(parentPath, name)).sort()) {
      hash.update(relative(root, path)).update(readFileSync(path));
    }
  }
  return hash.digest('hex');
}

export async function build({ flavor = 'debug' } = {}) {
  console.log('Building…');
  const sources = digestSources();
  const esbuild = await import('esbuild');
  const { build: buildPage } = await import('vite');
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  if (existsSync(buildDir)) rmSync(buildDir, { recursive: true });
  cpSync(join(root, 'src/shell/tray-icon.png'), join(buildDir, 'tray-icon.png'));
  cpSync(join(root, 'resources'), join(buildDir, 'resources'), { recursive: true });
  await buildSkillClients(esbuild);
  await writeSkillsManifest(join(buildDir, 'resources/skills'));

  const node = {
    absWorkingDir: root,
    bundle: true,
    platform: 'node',
    target: 'node20',
    sourcemap: true,
    logLevel: 'warning',
    // Removes the branches that only a debug build takes.
    minifySyntax: flavor === 'prod',
    define: { 'process.env.BUILD_FLAVOR': JSON.stringify(flavor), 'process.env.APP_VERSION': JSON.stringify(version) },
  };
  await Promise.all([
    esbuild.build({
      ...node,
      entryPoints: ['src/core/app/main.ts'],
      outdir: join(buildDir, 'core'),
      format: 'esm',
      // Dynamic imports become separate files, so they add nothing to the start.
      splitting: true,
      external: LATE_PACKAGES,
      banner: { js: REQUIRE_FOR_PACKAGES },
      // Node loads source maps at startup, so keep them small.
      sourcesContent: false,
    }),
    esbuild.build({
      ...node,
      entryPoints: {
        office: 'src/workers/office/main.ts',
        encoder: 'src/workers/encoder/main.ts',
        'cron-runs': 'src/workers/cron-runs/main.ts',
        'windows-thread': 'src/shell/platform/windows/thread/main.ts',
        'desktop-helper': 'src/shell/platform/windows/helper/main.ts',
      },
      outdir: join(buildDir, 'workers'),
      format: 'esm',
      banner: { js: REQUIRE_FOR_PACKAGES },
      sourcesContent: false,
    }),
    esbuild.build({
      ...node,
      platform: 'browser',
      target: 'chrome120',
      entryPoints: { zarn: 'src/shell/page/main.ts', 'complain-bridge': 'src/core/feedback/complaint/page/main.ts' },
      outdir: join(buildDir, 'page'),
      format: 'iife',
      sourcemap: false,
    }),
    ...(flavor === 'debug' ? buildDevelopmentPrograms(esbuild, node) : []),
    buildPage({
      configFile: join(root, 'vite.config.ts'),
      mode: 'production',
      logLevel: 'warn',
      define: node.define,
    }),
  ]);
  if (flavor === 'debug') return writeFileSync(digestFile, sources);
  if (process.platform !== 'win32') return;
  const { makeWindowsProgram } = await import('./windows-program.mjs');
  await makeWindowsProgram(process.execPath, buildDir);
}

/** Every skill is installed on its own, so each client gets a copy of what they share. */
async function buildSkillClients(esbuild) {
  await esbuild.build({
    absWorkingDir: root,
    entryPoints: ['resources/skills/**/*-cli.mjs'],
    outbase: 'resources',
    outdir: join(buildDir, 'resources'),
    outExtension: { '.js': '.mjs' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    charset: 'utf8',
  });
  rmSync(join(buildDir, 'resources/skills/tool-client.mjs'));
}

function buildDevelopmentPrograms(esbuild, node) {
  return [
    esbuild.build({
      ...node,
      platform: 'browser',
      target: 'chrome123',
      entryPoints: { phone: 'dev/cloud/phone/page/main.tsx' },
      outdir: join(buildDir, 'dev'),
      format: 'iife',
      minify: true,
      sourcemap: false,
    }),
    esbuild.build({
      ...node,
      entryPoints: { start: 'dev/start.ts', 'pack-connector': 'dev/connectors/main.ts' },
      outdir: join(buildDir, 'dev'),
      format: 'esm',
      packages: 'external',
    }),
    esbuild.build({
      ...node,
      entryPoints: {
        agent: 'dev/agent/main.ts',
        memory: 'dev/memory/main.ts',
        'control-host': 'dev/control-host/main.ts',
        'office-runner': 'dev/office-runner/main.ts',
        'vendor-tool': 'dev/vendor-tools/tool/main.ts',
      },
      outdir: join(buildDir, 'dev'),
      outExtension: { '.js': '.cjs' },
      format: 'cjs',
      sourcemap: false,
    }),
  ];
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  prepare();
  await build({ flavor: process.argv.includes('--prod') ? 'prod' : 'debug' });
}
