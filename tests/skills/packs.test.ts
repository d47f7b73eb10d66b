/*
 * Installs, updates and interrupts skill and expert packages through the zarn bridge in the page,
 * then compares what the app reports with the files on disk. control.gallery steers the market:
 * faults spoil single packs or the service, and versions decide what counts as new. Faults are
 * cleared after each test but versions and installed skills are not, so the tests rely on using
 * different slugs.
 */
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, expect, test } from 'vitest';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { ZarnApi } from '#shared/bridge/contract';
import { buildPack } from '../../dev/cloud/gallery/packs.ts';
import { computer, control, page, setUpJourney, startApp } from '../support/journey.ts';
import { approve, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney();
afterEach(() => void Object.assign(control.gallery, { fault: undefined, packFaults: {} }));

/**
 * Takes the first folder under users, so it works only once one has been created and expects no
 * second. The path is worked out anew on each call.
 */
function skillPath(...parts: string[]): string {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  return join(resolveDovrinSkillsDir(join(users, readdirSync(users)[0]!)), ...parts);
}

const textOf = (slug: string) => readFileSync(skillPath(slug, 'SKILL.md'), 'utf8');
const sources = () =>
  page.evaluate(async () => Object.fromEntries((await zarn.skills.list()).map(({ id, source }) => [id, source])));

/**
 * The callback runs in the page, so the slug is passed in as an argument. A slug missing from the
 * queried market page makes it throw when packUrl is read.
 */
function install(slug: string) {
  return page.evaluate(async (wanted) => {
    const { columns } = await zarn.skills.queryMarketPage([]);
    const skill = columns.flatMap(({ contents }) => contents).find((item) => item.slug === wanted)!;
    return zarn.skills.installMarketSkill({ ...skill, packUrl: skill.packUrl! });
  }, slug);
}

test('the built-in skills are there and cannot be uninstalled', async () => {
  await expect.poll(sources, { timeout: 30_000 }).toMatchObject({ 'write-a-skill': 'builtin' });
  await expect(page.evaluate(() => zarn.skills.uninstall('write-a-skill'))).rejects.toThrow('内置技能不可卸载');
});

test.each([
  ['changed', '技能安装包签名校验失败：安装包内容与云端签名不符，已取消安装'],
  ['escape', '安装包含有越出目录的非法路径'],
  ['bomb', '安装包解压后过大'],
  ['cut', '技能安装包下载失败：网络连接中断'],
  ['to-http', '技能安装包下载失败：重定向地址非法（仅支持 https）'],
  ['missing', '技能安装包下载失败（HTTP 404）'],
] as const)('a pack with the fault "%s" is refused', async (fault, message) => {
  control.gallery.packFaults['folder-tidy'] = fault;
  await expect(install('folder-tidy')).rejects.toThrow(message);
  // A refused pack must leave no folder behind. No other test here installs this slug, so its
  // absence means something.
  expect(existsSync(skillPath('folder-tidy'))).toBe(false);
});

test("a new pack replaces the installed one, but not while a card asks, and the user's own skill stays", async () => {
  control.gallery.fault = 'invalid-json-once';
  control.gallery.packFaults['meeting-minutes'] = 'redirects';
  await install('meeting-minutes');
  const own = '---\nname: commit-message\ndescription: 我自己的\n---\n';
  const zip = join(computer.dir, 'commit-message.zip');
  // The folder inside the archive is called top, yet the skill must end up as commit-message, the
  // name in its front matter.
  writeFileSync(zip, buildPack({ 'top/SKILL.md': own }));
  await page.evaluate((path) => zarn.skills.installLocal(path), zip);
  expect(await sources()).toMatchObject({ 'meeting-minutes': 'market', 'commit-message': 'local' });
  await page.evaluate(() => zarn.skills.checkUpdatesNow());

  await startTask(page, '写文件：纪要.md');
  await page.getByTestId('approval-card').waitFor();
  Object.assign(control.gallery.versions, { 'meeting-minutes': 2, 'commit-message': 2 });
  const checked = await page.evaluate(() => zarn.skills.checkUpdatesNow());
  // Only meeting-minutes counts as postponed: commit-message is given a newer version too, but its
  // source is local.
  expect(checked).toMatchObject({ checking: false, updated: [], postponed: 1 });
  await approve(page);
  // No second check is requested; the postponed update has to go ahead once the card is answered.
  await expect
    .poll(() => page.evaluate(() => zarn.skills.getUpdateState()))
    .toMatchObject({ checking: false, updated: [{ slug: 'meeting-minutes' }], failed: [] });
  expect(textOf('meeting-minutes')).toContain('第 2 版');
  expect(textOf('commit-message')).toBe(own);

  const adapted = textOf('meeting-minutes').replace('会议', '例会');
  // This edit makes the installed file differ from its pack, so version 3 must not overwrite it.
  writeFileSync(skillPath('meeting-minutes/SKILL.md'), adapted);
  control.gallery.versions['meeting-minutes'] = 3;
  await page.evaluate(() => zarn.skills.checkUpdatesNow());
  expect(textOf('meeting-minutes')).toBe(adapted);
  await page.evaluate(() => (location.hash = '#/skills/installed'));
  await page.getByTestId('skill-card').filter({ hasText: '已修改，不自动更新' }).waitFor();
  expect(await computer.log()).not.toContain('secret-grant');
});

test('the agent installs a signed expert package from the repository, and no other', async () => {
  control.gallery.packFaults = { editor: 'changed', analyst: 'to-http', 'report-team': 'ignored-entries' };
  const installExpert = (id: string) => page.evaluate((expert) => zarn.experts.install(expert), id);
  await expect(installExpert('editor')).rejects.toThrow('签名校验失败');
  await expect(installExpert('analyst')).rejects.toThrow('REPO_UNAVAILABLE');
  await expect(installExpert('nobody')).rejects.toThrow('NOT_FOUND');
  await installExpert('report-team');
  expect(existsSync(skillPath('../workspace/experts/report-team/.DS_Store'))).toBe(false);
  expect(await page.evaluate(() => zarn.experts.memberAvatars('report-team'))).toMatchObject({
    writer: expect.stringMatching(/^data:image\//),
  });

  // With the service down the market query fails, while list() still answers. editor stays listed
  // as repo because its install was refused above.
  control.gallery.fault = 'down';
  await expect(page.evaluate(() => zarn.experts.queryPage())).rejects.toThrow('无法连接市场服务');
  const listed = await page.evaluate(async () =>
    (await zarn.experts.list()).map(({ id, source }) => `${id} ${source}`),
  );
  expect(listed).toEqual(expect.arrayContaining(['editor repo', 'report-team local']));
});

// The core kills itself before the rename whose number is in the file.
const KILL_AT_RENAME = `
import { existsSync, promises, readFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
const file = new URL('kill-at', import.meta.url);
const { rename } = promises;
let renames = 0;
promises.rename = (from, to) => {
  const isCounted = (from + to).includes('.table-analysis.') && existsSync(file);
  if (isCounted && ++renames === Number(readFileSync(file))) process.kill(process.pid, 'SIGKILL');
  return rename(from, to);
};
syncBuiltinESMExports();
`;

test('a core that is killed at any step of replacing a skill leaves a working version', async () => {
  const preload = join(computer.dir, 'kill.mjs');
  const killAt = join(computer.dir, 'kill-at');
  // The counter goes up only while kill-at exists and only for renames whose paths contain
  // .table-analysis. and it starts from 0 in each process. SIGKILL gives the core no chance to
  // clean up.
  writeFileSync(preload, KILL_AT_RENAME);
  const start = () => startApp({ NODE_OPTIONS: `--import=${pathToFileURL(preload).href}` });
  const isListed = () => expect.poll(sources, { timeout: 30_000 }).toMatchObject({ 'table-analysis': 'market' });
  await install('table-analysis');
  await computer.closeWindow(page);
  await start();
  await isListed();

  // The first rename only writes the new version's marker.
  for (const [step, expected] of Object.entries({ 2: 1, 3: 1, 4: 4, 5: 5 })) {
    // The folder plays the part of installed dependencies, which have to survive the replacement.
    // Steps 2 and 3 die before the new version takes over and come back as version 1; at step 4
    // three renames are done and version 4 is what starts.
    mkdirSync(skillPath('table-analysis/node_modules'), { recursive: true });
    control.gallery.versions['table-analysis'] = Number(step);
    writeFileSync(killAt, step);
    // Not awaited, since the core dies during the call; the catch keeps the rejection from failing
    // the run.
    install('table-analysis').catch(() => undefined);
    await expect.poll(() => computer.hasExited, { timeout: 20_000 }).toBe(true);
    // The file must go before the restart, or matching renames made while recovering would be
    // counted and could kill the core again.
    rmSync(killAt);
    await start();
    await isListed();
    expect(textOf('table-analysis')).toContain(`第 ${expected} 版`);
    expect(existsSync(skillPath('table-analysis/scripts/totals.mjs'))).toBe(true);
    expect(existsSync(skillPath('table-analysis/node_modules'))).toBe(true);
  }
});
