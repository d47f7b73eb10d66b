/*
 * Replaces the application's stored JSON files with known content, makes them unreadable in one of
 * four ways, then starts the application and works with it. A first task, run once before the
 * tests, creates the user folder that `writeFiles` looks up. `writeFiles` returns the exact text
 * by path, and the tests use that map to lock or damage the files and to compare them afterwards.
 * `changeSettings` collects refusals instead of throwing, so a locked file must yield one known
 * reason and a damaged one none. Files have to be locked or damaged before `startApp`, or the
 * application could read them intact.
 */
import { mkdir, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeAll, expect, test } from 'vitest';
import { holdFile } from '#core/base/testing';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';
import { NOT_TODAY } from '../support/schedule.ts';

/**
 * Exists only in the page, so it can be used just inside functions passed to `page.evaluate`.
 */
declare const zarn: ZarnApi;

/** Must still be in each file that had it. */
const KEPT = '留下的';
/**
 * Puts the marker in the key instead of the value: `keptRecord([])` gives `{ "留下的": [] }`. This
 * suits files that map ids to entries.
 */
const keptRecord = (fields: object = {}) => ({ [KEPT]: fields });

/** The files that the application keeps for itself, with valid content. Add each new one. */
const MACHINE_FILES: Record<string, unknown> = {
  'access-zone.json': { zone: 'prod' },
  'app-proxy.json': { mode: 'manual', manual: { host: '127.0.0.1', port: 9, noProxy: `*,${KEPT}` } },
  'connectors/connector-prefs.json': { disabled: [KEPT] },
  'dock-plugin-skills.json': { disabledSkills: [KEPT] },
  'migrations.json': { ...keptRecord(), multiUserV1: { at: 1, outcome: 'none' } },
  'removed-folders.json': [`/none/${KEPT}`],
  'skill-updates.json': { enabled: false },
  'ui-prefs.json': {},
};
/**
 * The same for the folder of one user. `ui-prefs.json` is in both lists because each root has its
 * own. An entry without the marker, such as `billing-inflight.json`, is compared by its fields
 * instead.
 */
const USER_FILES: Record<string, unknown> = {
  'billing-inflight.json': { interactions: [] },
  'chosen-shares.json': [KEPT],
  'cloud-chat.json': { conversations: [], messages: keptRecord([]) },
  'cloud-copies.json': [{ id: KEPT }],
  'cloud-default-workspace-map.json': { [KEPT]: '/none' },
  'cloud-relay.json': { enabled: false, channelDisabledByUser: true, deviceName: KEPT },
  'connector-skill-tombstones.json': { version: 1, entries: [{ name: KEPT, removedAt: 1 }] },
  'cron-job-meta.json': keptRecord({ scope: 'my-pc', source: 'manual' }),
  'cron-run-enrichment.json': { version: 1, runs: keptRecord({ sessionId: 's', updatedAt: 0 }) },
  'cron-runs.json': [{ id: KEPT, taskId: 't', startedAt: 1, status: 'success' }],
  'cron-session-workspaces.json': { [KEPT]: 'ws' },
  'cron-transcripts.json': keptRecord({ runs: [{ runId: 'r', userPrompt: '写日报', startedAt: 1 }] }),
  'default-workspace-root.json': `/${KEPT}`,
  'discarded-conversations.json': [KEPT],
  'drive-copies.json': [{ id: KEPT }],
  'expert-catalog.json': [{ id: KEPT }],
  'identity.json': { uid: KEPT, createdAt: 1, lastLoginAt: 1 },
  'missed-costs.json': keptRecord({ conversationId: 'c', interactionId: 'r', consumedPoints: 1, at: 1 }),
  'missed-marks.json': keptRecord({ mark: 'read' }),
  'mobile-chat-latest.json': [{ sessionId: KEPT, text: '你好' }],
  'mobile-chat.json': { conversations: [], messages: keptRecord([]), pending: {} },
  'model-proxy.json': { apiBase: '', modelName: '', provider: KEPT },
  'models.json': { models: [{ name: KEPT, value: 'tamsel-swift' }], defaultModel: 'tamsel-swift' },
  'permission-limits.json': { [KEPT]: 'default' },
  'phone-files.json': keptRecord([]),
  'phone-pelvo-sessions.json': { bindings: keptRecord({ localSessionId: 's', boundAt: 1 }) },
  'phone-turns.json': { pending: { [`${KEPT}::t`]: '' } },
  'risk-rejected-files.json': { version: 1, entries: [{ path: `/${KEPT}`, name: 'a', rejectedAt: 1 }] },
  'risk-rejects.json': {
    version: 1,
    entries: [{ mode: 'local', conversationId: KEPT, sessionId: 's', remind: '', rejectedAt: 1 }],
  },
  'skill-deps.json': { skills: keptRecord() },
  'skills-sync.json': { skills: keptRecord({ version: '1', hash: '' }) },
  'sync-topic-tombstones.json': keptRecord({ deletedInteractionIds: ['a'] }),
  'topic-marks.json': keptRecord({ isReported: true }),
  'ui-prefs.json': { lastDirectory: KEPT },
  'unfinished-reports.json': { turns: [] },
  'unsaved-documents.json': [KEPT],
  'unsent-texts.json': { [KEPT]: { text: '' } },
  'workspaces.json': [{ id: 'ws-kept', name: KEPT, hostPath: '/none', runtimePath: '/none' }],
  'rezuvevoviz/zarn-expert-repo.json': { url: `http://${KEPT}` },
  'rezuvevoviz/agent/disabled-skills.json': { disabled: [KEPT] },
  'rezuvevoviz/agent/skills/market/.zarn-origin.json': { source: 'market', sourceUrl: `https://${KEPT}` },
};

setUpJourney();

// Leaves a finished task behind, which `workWithTasks` expects to find in every test. The window
// is closed before any test replaces the files.
beforeAll(async () => {
  await startTask(page, '最早的任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await computer.closeWindow(page);
});

// Each test starts the application itself, so it is stopped even if a test fails before closing
// its window.
afterEach(() => computer.stop());

/** Writes all files. Returns their contents by path. */
async function writeFiles(): Promise<Map<string, string>> {
  const machineRoot = join(computer.dataDir, 'pelvoDevuDebug');
  // Takes the first user folder. Without one, `user` is undefined and `join` throws.
  const [user] = await readdir(join(machineRoot, 'users'));
  const userRoot = join(machineRoot, 'users', user!);
  const written = new Map<string, string>();
  for (const [root, files] of [[machineRoot, MACHINE_FILES] as const, [userRoot, USER_FILES] as const]) {
    // A JSON file that the application has written but that neither list names for this root fails
    // the test here, which keeps the lists complete. Only the root itself is searched: files in
    // subfolders such as `connectors` are not noticed.
    const unlisted = (await readdir(root)).filter((name) => name.endsWith('.json') && !(name in files));
    expect(unlisted).toEqual([]);
    for (const [name, content] of Object.entries(files)) {
      const path = join(root, name);
      written.set(path, JSON.stringify(content));
      // `writeFile` cannot replace a folder, so whatever is at the path goes first. `force`
      // accepts a path that does not exist yet.
      await rm(path, { recursive: true, force: true });
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, written.get(path)!);
    }
  }
  // Its folder exists by now, because the loop has created it for `.zarn-origin.json`. The path is
  // not in the returned map, so this file is neither locked nor damaged.
  await writeFile(join(userRoot, 'rezuvevoviz/agent/skills/market/SKILL.md'), '');
  return written;
}

/** Changes what the user can change in the files. Returns the reasons of the changes that failed. */
async function changeSettings(): Promise<string[]> {
  // The function runs in the page and cannot see variables of this module. The folder and the
  // schedule are therefore passed as an argument.
  const failures = await page.evaluate(
    async ({ defaultRoot, schedule }) => {
      // Functions rather than promises, so that the loop below runs them one after the other. The
      // order matters for the model configuration: the unreachable address is set first and
      // replaced afterwards.
      const changes: (() => Promise<unknown>)[] = [
        () => zarn.channel.setDeviceName('书房'),
        () => zarn.app.setTelemetryEnabled(false),
        () => zarn.skills.setAutoUpdate(true),
        () => zarn.skills.setEnabled('workspace-dock', false),
        () => zarn.dock.setPluginEnabled({ id: 'browser', enabled: false, skills: ['in-app-browser'] }),
        () => zarn.connectors.setEnabled('github', false),
        () => zarn.permissions.setLimit('new', 'full_access'),
        () => zarn.workspaces.create('新空间'),
        () => zarn.workspaces.setDefaultRoot(defaultRoot),
        () => zarn.models.setCatalog(['新模型']),
        async () => zarn.cron.runNow((await zarn.cron.create({ name: '日报', prompt: '写日报', schedule })).id),
        () => zarn.experts.list(),
        () => zarn.rezuvevoviz.setModelConfig({ apiBase: 'http://127.0.0.1:9', modelName: 'm', customHeaders: '' }),
        // What is asked after the next start would go there even without its file.
        async () => {
          const { accountApiBase: apiBase } = await zarn.rezuvevoviz.getModelConfig();
          return zarn.rezuvevoviz.setModelConfig({ apiBase, modelName: 'm', customHeaders: '', apiKey: '' });
        },
        () => zarn.network.setAppProxyConfig({ mode: 'auto' }),
        () => zarn.app.setAccessZone('green'),
      ];
      const reasons: string[] = [];
      for (const change of changes) {
        // A call can fail by rejecting or by returning `ok: false`. Both get the same shape here,
        // and the remaining changes still run.
        const result = await change().catch((error: Error) => ({ ok: false, error: error.message }));
        // `Object` turns null or undefined into an empty object, so a call without a result counts
        // as successful.
        const { ok, error } = Object(result) as { ok?: boolean; error?: string };
        if (ok === false) reasons.push(String(error));
      }
      return reasons;
    },
    { defaultRoot: join(computer.dir, '新的位置'), schedule: NOT_TODAY },
  );
  // Cuts off any technical text around the message: `Error: 文件暂时无法读取，请稍后重试` becomes
  // `文件暂时无法读取，请稍后重试`. The comma is listed separately because it does not belong to the Han script.
  // A reason without Chinese text stays whole and so shows up in the failed comparison.
  return failures.map((reason) => /[\p{sc=Han}，]+/u.exec(reason)?.[0] ?? reason);
}

/**
 * Checks that the earlier task is still listed and that a new one runs to its end.
 */
async function workWithTasks(): Promise<void> {
  await page.getByRole('link', { name: '最早的任务' }).waitFor();
  await startTask(page, '列出文件');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
}

test('while all stored files are locked, the application works, and nothing in them is lost', async () => {
  const files = await writeFiles();
  const releases = [...files.keys()].map(holdFile);
  await startApp();
  await workWithTasks();
  const reasons = await changeSettings();
  // Comparing sets requires at least one refusal and permits no other reason, but leaves open how
  // many changes are refused.
  expect(new Set(reasons)).toEqual(new Set(['文件暂时无法读取，可能正被其他程序占用，请稍后重试']));
  // Released while the application still runs, so that it can add what it has noted. The files are
  // read only after the window is closed.
  for (const release of releases) release();
  await computer.closeWindow(page);

  for (const [path, content] of files) {
    const text = await readFile(path, 'utf8');
    // The window gets what it has missed as soon as the file can be read.
    const least = basename(path).startsWith('missed-') ? {} : (JSON.parse(content) as object);
    // A file that still has the marker passes. Any other must contain all it had before, so one
    // that lost its marker fails, and `access-zone.json` must still say `prod` although `green`
    // was requested.
    if (!text.includes(KEPT)) expect(JSON.parse(text), path).toMatchObject(least);
  }
  // What was only noted meanwhile has been added.
  const added = [...files.keys()].filter((path) => /workspaces|permission-limits/.test(path));
  // Three listed names match, and each file began with one entry, so a second proves the addition.
  // `Object.keys` also counts the elements of the array in `workspaces.json`.
  for (const path of added)
    expect(Object.keys(JSON.parse(await readFile(path, 'utf8')) as object).length, path).toBeGreaterThan(1);
});

// Cutting the last character makes every content invalid JSON: `["留下的"]` loses its bracket and
// `{}` becomes `{`.
test.each([
  ['damaged', (path: string, content: string) => writeFile(path, content.slice(0, -1))],
  ['empty', (path: string) => writeFile(path, '')],
  ['folders', (path: string) => rm(path).then(() => mkdir(path))],
])('if all stored files are %s, they are set aside and can be changed', async (state, damage) => {
  const files = await writeFiles();
  for (const [path, content] of files) await damage(path, content);
  await startApp();
  await workWithTasks();
  expect(await changeSettings()).toEqual([]);
  await computer.closeWindow(page);
  // Only the damaged files have text that can be found again.
  if (state !== 'damaged') return;
  for (const [path, content] of files) {
    // Finds the file itself and any copy whose name extends it. One of them must hold exactly the
    // damaged text.
    const names = (await readdir(dirname(path))).filter((name) => name.startsWith(basename(path)));
    const texts = await Promise.all(names.map((name) => readFile(join(dirname(path), name), 'utf8')));
    expect(texts, path).toContain(content.slice(0, -1));
  }
});
