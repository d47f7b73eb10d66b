/*
 * Installs one skill that depends on an npm package and a Python package, then has the agent run a
 * command that imports both. Both packages are built locally: a small HTTP server answers pip, and
 * the npm package is a folder inside the skill. The runtimes and the skill are put in place and
 * the server is listening before prepare returns the environment that points pip to it.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { buildPack } from '../../dev/cloud/gallery/packs.ts';
import { skillText, writeFiles } from '../../src/core/skills/testing/user-folder.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { approve, startTask } from '../support/person.ts';

const WHEEL = 'greeter-1.0-py3-none-any.whl';
const npm = join(dirname(process.execPath), '../lib/node_modules/npm');
/**
 * Importing ensurepip makes the probe fail on a Python without it, which leaves the output empty.
 * stdout is null when python3 can't be started at all.
 */
const python = spawnSync('python3', ['-c', 'import ensurepip, os, sys; print(os.path.realpath(sys.executable))'], {
  encoding: 'utf8',
}).stdout?.trim();
/**
 * With the variable set to 1 the suite runs on Linux even when a program is missing, and so fails
 * instead of being skipped.
 */
const hasPrograms = (Boolean(python) && existsSync(npm)) || process.env.ZARN_REQUIRE_PROGRAMS === '1';

/** A package index with one wheel. */
const index = createServer(({ url }, response) => {
  // Whatever page pip asks for, the answer is a link to the wheel. The link's own path ends in the
  // file name, so following it gets the archive below.
  if (!url?.endsWith(WHEEL))
    return void response.writeHead(200, { 'content-type': 'text/html' }).end(`<a href="/${WHEEL}">${WHEEL}</a>`);
  // The word is joined at run time, so from-pip can't come from merely printing the source.
  response.end(
    buildPack({
      'greeter.py': 'WORD = "from-" + "pip"',
      'greeter-1.0.dist-info/METADATA': 'Metadata-Version: 2.1\nName: greeter\nVersion: 1.0\n',
      'greeter-1.0.dist-info/WHEEL': 'Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n',
      'greeter-1.0.dist-info/RECORD': '',
    }),
  );
});

/** Lets this computer's Node and Python stand in for the unpacked bundled ones. */
function provideRuntimes(): void {
  const root = writeFiles(join(computer.dataDir, 'pelvoDevuDebug/runtime'), {
    '.version': 'node',
    'python/.version': 'unknown',
    'python/bin/pip': '',
  });
  const links = {
    'node/bin/node': process.execPath,
    'node/lib/node_modules/npm': npm,
    'python/bin/python': python,
    'python/bin/python3': python,
  };
  for (const [path, target] of Object.entries(links)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    symlinkSync(target, join(root, path));
  }
}

/** Its npm package is a local folder, so no registry is asked. */
function shipSkill(): void {
  const pack = join(computer.dir, 'installation/resources/skills');
  const dependencies = { greeter: 'file:vendor' };
  const packages = {
    '': { dependencies },
    vendor: { name: 'greeter', version: '1.0.0' },
    'node_modules/greeter': { resolved: 'vendor', link: true },
  };
  writeFiles(pack, {
    'manifest.json': JSON.stringify({ skills: [{ slug: 'greet', version: '1' }] }),
    'greet/SKILL.md': skillText('greet'),
    'greet/requirements.txt': 'greeter==1.0',
    'greet/package.json': JSON.stringify({ dependencies }),
    'greet/package-lock.json': JSON.stringify({ lockfileVersion: 3, packages }),
    'greet/greet.cjs': 'console.log(require("greeter"))',
    'greet/vendor/package.json': '{ "name": "greeter", "version": "1.0.0" }',
    'greet/vendor/index.js': 'module.exports = "from-" + "npm"',
  });
}

describe.runIf(process.platform === 'linux' && hasPrograms)('with the real npm and pip', () => {
  setUpJourney({
    async prepare() {
      provideRuntimes();
      shipSkill();
      // Port 0 lets the system choose a free port, which address() can report only once the server
      // listens.
      await once(index.listen(0, '127.0.0.1'), 'listening');
      return {
        ZARN_PIP_INDEX_URL: `http://127.0.0.1:${(index.address() as AddressInfo).port}/simple`,
        PIP_CONFIG_FILE: '/dev/null',
        PIP_NO_CACHE_DIR: '1',
      };
    },
  });
  afterAll(() => void index.close());

  test('a turn imports both packages of a skill', async () => {
    // Waiting for either outcome ends the poll at once on a failure; the next check then shows the
    // log line instead of a timeout.
    await expect.poll(() => computer.log(), { timeout: 90_000 }).toMatch(/greet 依赖(已就绪|安装失败)/);
    expect((await computer.log()).match(/greet 依赖.*/)?.[0]).toContain('已就绪');
    const script = '$REZUVEVOVIZ_WORKSPACE/agent/skills/greet/greet.cjs';
    await startTask(page, `运行 \`echo $(node ${script}) $(python -c "import greeter; print(greeter.WORD)")\``);
    await approve(page);
    await page.getByTestId('chat-answer').filter({ hasText: 'from-npm from-pip' }).waitFor();
  });
});
