import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { beforeAll, expect, test } from 'vitest';
import { devSiteUrl } from '#shared/connectors/dev-sites';
import { sharedCloud } from '../cloud/testing/shared-cloud.ts';
import { GITHUB_SITE } from '../cloud/vendors/vendor-service.ts';
import { npmRegistry, publishFile, publishVendorTool, vendorScript } from './publish.ts';
import { bundleVendorTool } from './testing.ts';
import type { Face } from './tool-files.ts';

const cloud = sharedCloud();
let bundle: string;
beforeAll(async () => {
  bundle = await bundleVendorTool();
});

async function run(command: string, args: string[], input = '') {
  const child = spawn(command, args);
  child.stdin.end(input);
  const [stdout, stderr, [code]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
  return { code: code as number, stdout, stderr };
}

async function install(face: Face) {
  const file = join(cloud().dir, `${face}.cjs`);
  await writeFile(file, vendorScript(cloud(), { bundle, face }));
  return (line: string, input?: string) => run(process.execPath, [file, ...line.split(' ')], input);
}

const post = (url: string, form: Record<string, string>) =>
  fetch(devSiteUrl(url, cloud().sites), {
    method: 'POST',
    body: new URLSearchParams(form),
    headers: { Accept: 'application/json' },
  });

test('the Lark tool needs an app before a user can sign in', async () => {
  const lark = await install('lark');
  expect(await lark('whoami --as user')).toMatchObject({ code: 1, stderr: expect.stringContaining('not_configured') });
  cloud().vendors.tool('lark').update({ consent: 'allow' });
  expect((await lark('config init --new --brand feishu')).stderr).toContain('https://');
  expect((await lark('auth login --recommend --json')).stdout).toContain('device_authorization');
  expect(JSON.parse((await lark('whoami --as user')).stdout)).toMatchObject({ identity: 'user', available: true });
});

test('the device flow gives a token that the GitHub tool accepts', async () => {
  const json = async (path: string, form = {}) =>
    (await (await post(GITHUB_SITE + path, form)).json()) as Record<string, string>;
  const { device_code, verification_uri = '' } = await json('/login/device/code');
  const poll = () =>
    json('/login/oauth/access_token', { device_code, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' });
  expect(await poll()).toEqual({ error: 'authorization_pending' });
  await post(verification_uri, { choice: 'allow' });
  const github = await install('github');
  expect((await github('auth login --with-token', 'guessed\n')).code).toBe(1);
  await github('auth login --with-token', `${(await poll()).access_token}\n`);
  expect((await github('auth status')).code).toBe(0);
});

test('a download follows redirects or breaks off', async () => {
  const { url } = publishFile(cloud(), 'a.txt', 'content');
  expect(await (await fetch(`${url}?redirects=5`)).text()).toBe('content');
  await expect((await fetch(`${url}?fault=cut`)).text()).rejects.toThrow('terminated');
});

test.runIf(process.platform === 'linux')('npm installs a published tool', { timeout: 60_000 }, async () => {
  const tool = { bundle, face: 'cli', name: 'demo-tool' } as const;
  publishVendorTool(cloud(), tool, 'node-package');
  const prefix = join(cloud().dir, 'installed');
  const options = [
    '--prefix',
    prefix,
    '--cache',
    join(prefix, 'cache'),
    '--registry',
    npmRegistry(cloud()),
    '--noproxy',
    '127.0.0.1',
    '--no-audit',
  ];
  expect(await run('npm', ['install', 'demo-tool@1.0.0', ...options])).toMatchObject({ code: 0 });
  expect(await readFile(join(prefix, 'node_modules/demo-tool/cli.cjs'), 'utf8')).toBe(vendorScript(cloud(), tool));
});
