/*
 * Runs the expert modules against a fake gallery, temporary user folders and a local HTTP server.
 * The tests cover what the catalog returns when pages fail, how a failed delivery is reported to
 * the agent, how installed experts merge with offered ones, and which files and ids a package may
 * refer to.
 */
import { once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { HttpStatusError } from '#core/base';
import { AGENT_EXPERTS_DIR } from '#shared/agent/agent-files';
import { COLUMN_QUERY_PATH, EXPERT_TEAM_PAGE_TYPE } from '#shared/skills/gallery';
import { createUserFolder, writeFiles } from '../testing/user-folder.ts';
import { ExpertCatalog } from './catalog-cache.ts';
import { toRepoSummary } from './catalog.ts';
import { mergeExperts } from './expert-list.ts';
import { readInstalledExperts, readLocalExpertAvatarDataUrl, readTeamMemberRoster } from './packages.ts';
import { createRequestHandler } from './repository.ts';

/**
 * The returned `failures` object is shared with the fake gallery, so a test can break or restore a
 * page between two calls on the same catalog.
 */
function setUpCatalog() {
  const { user, log } = createUserFolder();
  const failures: { experts?: Error; teams?: Error } = {};
  const item = (name: string) => ({ contentExtendParam: { name } });
  async function postGalleryJson(path: string, body: unknown) {
    // The request's body tells which page is meant, since both pages use the same path. The
    // failure check comes before the path check, so a broken page also breaks its columns.
    const isTeams = JSON.stringify(body).includes(EXPERT_TEAM_PAGE_TYPE);
    const failure = isTeams ? failures.teams : failures.experts;
    if (failure) throw failure;
    // "late" appears in no page reply, so finding it proves that the columns were read.
    if (path === COLUMN_QUERY_PATH) return { contents: [item('late')], hasMore: false };
    // "both" is on both pages, but has a category just on the team page. The merged entry must
    // stay an agent and still take over "写作".
    const column = isTeams
      ? { columnName: '写作', contents: [item('both'), item('team')] }
      : { columnName: '全部', contents: [item('both')] };
    return { contents: [{ pages: [{ columns: [column] }] }] };
  }
  return { failures, catalog: new ExpertCatalog({ postGalleryJson, terminalInfo: () => ({}) }, user, log) };
}

test('the catalog never shrinks because the gallery fails', async () => {
  const { catalog, failures } = setUpCatalog();
  // The status matters here: a 401 must reject the list although the other page works, while the
  // plain errors below must not.
  failures.teams = new HttpStatusError('refused', 401);
  await expect(catalog.list()).rejects.toThrow('refused');
  failures.teams = undefined;
  const whole = await catalog.list();
  expect(whole).toMatchObject([
    { id: 'both', type: 'agent', categoryId: '写作' },
    { id: 'team', type: 'team' },
  ]);
  failures.teams = new Error('down');
  // The earlier full list has to come back, not the half that could still be loaded.
  expect(await catalog.list()).toEqual(whole);
  failures.experts = new Error('down');
  expect(await catalog.list()).toEqual(whole);
});

test('an expert beyond the first items of a column is found', async () => {
  const { catalog } = setUpCatalog();
  expect(await catalog.find('late')).toMatchObject({ type: 'agent' });
  expect(await catalog.find('gone')).toBeUndefined();
});

test('the agent learns that a package was not delivered because the disk is full', async () => {
  const { userRoot, log } = createUserFolder();
  // The fake item has no package address, and without one the request would end as
  // EXPERT_NOT_FOUND before the downloader is called.
  const entry = { ...(await setUpCatalog().catalog.find('late'))!, packUrl: 'https://h/pack.zip' };
  const serveExperts = createRequestHandler({
    catalog: () => ({ list: async () => [entry], find: async () => entry }),
    userRoot: () => userRoot,
    downloader: () => Promise.reject(Object.assign(new Error('ENOSPC: write'), { code: 'ENOSPC' })),
    log,
  });
  const server = createServer((request, response) => void serveExperts(request, response));
  onTestFinished(() => void server.close());
  // Port 0 lets the system pick a free port, which is known once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const reply = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/experts/late/package`);
  expect(await reply.json()).toEqual({ error: { code: 'REPO_UNAVAILABLE', message: '磁盘空间不足，请清理后重试' } });
});

test('the catalog describes an installed expert whose package does not', async () => {
  const { dir } = createUserFolder();
  // "bare" describes nothing, so all its texts must come from the catalog. "own" has a name and an
  // avatar that must win.
  writeFiles(join(dir, AGENT_EXPERTS_DIR), {
    'bare/manifest.json': '{}',
    'own/manifest.json': '{"agentCard": {"name": "自带", "avatar": "a.png"}}',
  });
  const entry = {
    type: 'agent' as const,
    displayName: '编辑',
    subTitle: '文字',
    description: '改稿',
    icon: 'https://h/a.png',
    tags: ['稿'],
    quickPrompts: ['改一改'],
  };
  const offered = ['bare', 'own', 'other'].map((id) => toRepoSummary({ id, ...entry }));
  const known = { displayName: '编辑', profession: '文字', description: '改稿', quickPrompts: ['改一改'] };
  const [bare, own, other] = mergeExperts(await readInstalledExperts(dir), offered);
  expect(bare).toMatchObject({ ...known, source: 'local', available: true, avatar: 'https://h/a.png' });
  expect(own).toMatchObject({ ...known, displayName: '自带', avatarPath: 'a.png' });
  // The offered summaries have no package and so carry a reason for being unavailable, which an
  // installed expert must lose. The catalog's icon must not stand beside the avatar that "own"
  // brings.
  expect([bare?.unavailableReason, own?.avatar]).toEqual([undefined, undefined]);
  expect(other).toMatchObject({ ...known, source: 'repo', available: false });
});

test('an avatar is read only from inside its package', async () => {
  const { dir } = createUserFolder();
  // The big file is one byte over the limit, and "e2" begins with the name of "e" to catch a
  // comparison of bare path prefixes.
  const root = writeFiles(join(dir, AGENT_EXPERTS_DIR), {
    'e/a/ok.PNG': 'x',
    'e/a.txt': '',
    'e/big.png': new Uint8Array(2 * 1024 * 1024 + 1),
    'e2/other.png': '',
  });
  symlinkSync(join(root, 'e2/other.png'), join(root, 'e/link.png'));
  const read = (path: string, id = 'e', source?: string) => readLocalExpertAvatarDataUrl(dir, id, path, source);
  // Covers the backslash, the upper-case extension and the encoding: the single byte "x" is "eA=="
  // in base64.
  expect(await read('a\\ok.PNG')).toBe('data:image/png;base64,eA==');
  // In order, these fail for a parent step, an empty first part, an empty middle part, an
  // extension that is no image, the size, and a link that leads out of the package.
  const refused = ['../e2/other.png', '/a/ok.PNG', 'a//ok.PNG', 'a.txt', 'big.png', 'link.png'].map((path) =>
    read(path),
  );
  for (const result of [...refused, read('e/a/ok.PNG', '.'), read('a/ok.PNG', 'e', 'repo')])
    expect(await result).toBeUndefined();
});

test('a roster lists the lead first and skips unsafe ids', async () => {
  // "leader" comes last in the manifest and has no folder, so it must move to the front and be
  // named by its id. The card of "m" is text, so the name is taken from the manifest itself.
  const dir = writeFiles(createUserFolder().dir, {
    'manifest.json': '{"agents": ["m", "../x", 3, "leader"]}',
    'agents/m/manifest.json': '{"agentCard": "text", "name": " 成员 "}',
  });
  expect(await readTeamMemberRoster(dir)).toEqual([
    { id: 'leader', name: 'leader', description: '', role: 'lead' },
    { id: 'm', name: '成员', description: '', role: 'member' },
  ]);
});
