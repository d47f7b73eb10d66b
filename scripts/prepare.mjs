// Installs what the other commands need: packages, a browser, Chinese fonts. Uses only Node, as nothing is installed yet.
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/** An older Node fails only after the installation, with an error that doesn't name the cause. */
function requireNode() {
  const { engines } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const oldest = engines.node.replace('>=', '');
  if (process.versions.node.localeCompare(oldest, 'en', { numeric: true }) >= 0) return;
  console.error(
    `PelvoDevu needs Node.js ${oldest} or later. This is ${process.versions.node}, from ${process.execPath}`,
  );
  process.exit(1);
}

function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const mark = join(root, 'node_modules', '.installed-lock');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages…');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  // `npm ci` deletes node_modules first, which would break a build or test that is running.
  const command = existsSync(dirname(mark)) ? ['install', '--no-save'] : ['ci'];
  execFileSync(npm, [...command, '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  writeFileSync(mark, lock);
}

const has = (command, args) => spawnSync(command, args, { stdio: 'ignore' }).status === 0;

function installDebianPackages() {
  const missing = [];
  const browsers = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
  if (!process.env.ZARN_BROWSER && !browsers.some((name) => has('which', [name]))) missing.push('chromium');
  const fonts = spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' }).stdout;
  if (!fonts?.trim()) missing.push('fonts-noto-cjk');
  if (missing.length === 0) return;

  const command = `apt-get install -y ${missing.join(' ')}`;
  if (process.getuid() !== 0 || !has('which', ['apt-get'])) {
    console.error(`Missing on this computer: ${missing.join(', ')}. On Debian: sudo ${command}`);
    process.exit(1);
  }
  console.log(`Installing ${missing.join(' and ')}…`);
  const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  execFileSync('apt-get', ['update'], quiet);
  execFileSync('apt-get', ['install', '-y', ...missing], quiet);
}

export function prepare() {
  requireNode();
  installPackages();
  if (process.platform === 'linux') installDebianPackages();
}
