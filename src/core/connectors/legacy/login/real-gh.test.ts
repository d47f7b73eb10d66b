import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestService, put } from '../testing/service.ts';

const TOKEN = 'gho_accepted';

function findGh(): string | undefined {
  const path = process.platform === 'linux' && spawnSync('sh', ['-c', 'command -v gh']).stdout.toString().trim();
  if (!path && process.env.ZARN_REQUIRE_PROGRAMS) throw new Error('This test needs the GitHub CLI (gh) on Linux');
  return path || undefined;
}

test('the real GitHub CLI is installed, signed in and unbound with the shipped row', async ({ skip }) => {
  const gh = findGh();
  if (!gh) return skip('needs the GitHub CLI (gh) on Linux');
  let token = 'gho_revoked';
  let status = 200;
  const { service, dir, log } = createTestService({ githubTokenFetcher: async () => token });
  put(join(dir, 'resources/connectors/github/gh'), readFileSync(gh));

  // With this setting the tool sends its API requests to a socket instead of the network.
  const socket = join(dir, 'api.sock');
  put(join(dir, 'gh/config.yml'), `http_unix_socket: ${socket}\n`);
  vi.stubEnv('GH_CONFIG_DIR', join(dir, 'gh'));
  for (const name of ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_HOST']) vi.stubEnv(name, undefined);
  // Keeps a newer version away from the developer's keyring.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nonexistent');
  const api = createServer(({ headers }, response) => {
    response.writeHead(headers.authorization?.endsWith(TOKEN) ? status : 401, {
      'Content-Type': 'application/json',
      'X-Oauth-Scopes': 'repo, read:org, gist',
    });
    response.end(JSON.stringify({ login: 'linxiao', data: { viewer: { login: 'linxiao' } } }));
  }).listen(socket);
  onTestFinished(() => void api.close());
  await once(api, 'listening');

  expect(await service.install('github')).toEqual({ id: 'github', installed: true, bound: false });
  await expect(service.login('github')).rejects.toThrow(/GitHub 凭证写入失败：.*401/);
  token = TOKEN;
  expect(await service.login('github')).toMatchObject({ bound: true, userName: 'linxiao' });
  status = 503;
  expect(await service.getState('github')).toMatchObject({ bound: true, isUnknown: true });
  status = 401;
  expect(await service.getState('github')).toMatchObject({ bound: false, needsNewSignIn: true });
  expect(await service.unbind('github')).toMatchObject({ bound: false });
  expect(await service.getState('github')).toEqual({ id: 'github', installed: true, bound: false });
  expect(readFileSync(join(dir, 'gh/hosts.yml'), 'utf8') + log()).not.toContain(TOKEN);
});
