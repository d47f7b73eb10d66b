// Installs what the other commands need: packages, a browser, Chinese fonts. Uses only Node, as nothing is installed yet.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/**
 * Returns the version of Node that is needed instead of the given one, if any. An older one fails only after the
 * installation, with an error that doesn't name the cause. On Windows, the versions before 24.13.1 end without an error
 * when they delete a file whose path has, for example, a Chinese user name (https://github.com/nodejs/node/issues/58759).
 */
export function neededNode(version, platform) {
  const { engines } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const isBefore = (other) => version.localeCompare(other, 'en', { numeric: true }) < 0;
  const oldest = engines.node.replace('>=', '');
  if (isBefore(oldest)) return oldest;
  return platform === 'win32' && !isBefore('23') && isBefore('24.13.1') ? '24.13.1' : undefined;
}

function requireNode() {
  const needed = neededNode(process.versions.node, process.platform);
  if (!needed) return;
  console.error(
    `PelvoDevu needs Node.js ${needed} or later. This is ${process.versions.node}, from ${process.execPath}`,
  );
  process.exit(1);
}

/** Exits if the command fails, without a stack trace that would hide what the command has printed. */
function run(command, options) {
  const { status } = spawnSync(command, { cwd: root, shell: true, stdio: 'inherit', ...options });
  if (status !== 0) process.exit(status ?? 1);
}

function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const mark = join(root, 'node_modules', '.installed-lock');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages…');
  // `npm ci` deletes node_modules first, which would break a build or test that is running.
  const command = existsSync(dirname(mark)) ? 'install --no-save' : 'ci';
  run(`npm ${command} --no-audit --no-fund --loglevel=error`);
  writeFileSync(mark, lock);
}

const has = (program) => spawnSync(`command -v ${program}`, { shell: true, stdio: 'ignore' }).status === 0;

function installDebianPackages() {
  const missing = [];
  const browsers = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
  if (!process.env.ZARN_BROWSER && !browsers.some((name) => has(name))) missing.push('chromium');
  const fonts = spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' }).stdout;
  if (!fonts?.trim()) missing.push('fonts-noto-cjk');
  if (missing.length === 0) return;

  const command = `apt-get install -y ${missing.join(' ')}`;
  if (process.getuid() !== 0 || !has('apt-get')) {
    console.error(`Missing on this computer: ${missing.join(', ')}. On Debian: sudo ${command}`);
    process.exit(1);
  }
  console.log(`Installing ${missing.join(' and ')}…`);
  const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  run('apt-get update', quiet);
  run(command, quiet);
}

export function prepare() {
  requireNode();
  installPackages();
  if (process.platform === 'linux') installDebianPackages();
}
