/*
 * Kills a real update at one step after another and checks that the next start finds one version,
 * whole. The child process works on a copy of a prepared user folder, and a second manager opened
 * on that copy recovers, lists the connector and installs again. The remaining tests run
 * in-process: they plant marker-less folders among the skills, lose or uninstall skills before a
 * resync, and put damaged journals where recovery reads them.
 */
import { execFile } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { TEXT_TOOLS } from '../../../../dev/connectors/samples.ts';
import { KEY, release, setUpManager, temporaryFolder } from '../testing/fixture.ts';

/**
 * `stays` is in both versions, `leaves` is dropped by the new one and `arrives` is added by it, so
 * a single update has to replace, remove and add a folder.
 */
const OLD = { ...TEXT_TOOLS, id: 'demo', skills: { stays: 'old', leaves: 'old' } };
const NEW = { ...OLD, skills: { stays: 'new', arrives: 'new' } };
const OLD_SKILLS = { 'connector-demo-stays': '1.0.0', 'connector-demo-leaves': '1.0.0' };
const NEW_SKILLS = { 'connector-demo-stays': '2.0.0', 'connector-demo-arrives': '2.0.0' };

test('a kill at any step of an update leaves the old or the new version, whole', { timeout: 480_000 }, async () => {
  const work = temporaryFolder();
  const [program, pack] = [join(work, 'update.cjs'), join(work, 'new.zip')];
  const entryPoints = [join(import.meta.dirname, '../testing/killed-update/main.ts')];
  const external = ['@lydell/node-pty', '@photostructure/sqlite', 'koffi', 'mediabunny'];
  await build({ entryPoints, outfile: program, bundle: true, platform: 'node', external, logLevel: 'error' });
  writeFileSync(pack, release(NEW, 2));
  const before = setUpManager();
  await before.install(OLD);

  const outcomes: string[] = [];
  // The step number goes to the child, and the loop ends with the first run that exits normally,
  // because by then the number lies past the last step of the update.
  for (let step = 1, isKilled = true; isKilled; step += 1) {
    const dir = join(work, String(step));
    cpSync(before.root, join(dir, 'user'), { recursive: true });
    const args = [program, dir, pack, JSON.stringify(KEY.trusted), 'demo', String(step)];
    const failure = await promisify(execFile)(process.execPath, args, {
      env: { ...process.env, XDG_RUNTIME_DIR: work },
    }).then(
      () => undefined,
      (error: { stderr: string }) => error,
    );
    // A killed child prints nothing, so text on stderr means that the update failed by itself and
    // the step proved nothing.
    expect(failure?.stderr ?? '').toBe('');
    isKilled = failure !== undefined;

    const after = setUpManager({}, dir);
    // Listing runs the recovery, which is why the journals and folders are read after it.
    const [{ packageVersion = '', bound } = {}] = await after.manager.list();
    const skills = packageVersion === '1.0.0' ? OLD_SKILLS : NEW_SKILLS;
    const journals = readdirSync(join(after.base, 'transactions')).filter((name) => name.endsWith('.json'));
    // `step` stands on both sides so that a failed comparison shows which kill caused it.
    expect({ step, bound, journals, skills: after.skills() }).toEqual({ step, bound: true, journals: [], skills });
    // Neither a left-over lock nor a half-unpacked version is in the way of another attempt.
    expect(await after.install(NEW, 2)).toMatchObject({ packageVersion: '2.0.0' });
    outcomes.push(packageVersion);
  }
  // '1.0.0' sorts before '2.0.0', so this holds if no kill after the commit brings the old version
  // back.
  expect(outcomes).toEqual(outcomes.toSorted());
  // The two minimums make sure that kills landed on both sides of the commit.
  expect(outcomes.filter((version) => version === '1.0.0').length).toBeGreaterThan(10);
  expect(outcomes.filter((version) => version === '2.0.0').length).toBeGreaterThan(3);
});

test("the user's own folder is never replaced or removed", async () => {
  const { install, skills, skillsDir, entry } = setUpManager();
  // Without an owner marker the planted folder counts as the user's, whatever its name.
  const plant = (name: string) => {
    rmSync(join(skillsDir, name), { recursive: true, force: true });
    mkdirSync(join(skillsDir, name));
    writeFileSync(join(skillsDir, name, 'SKILL.md'), 'version: mine');
  };
  await install(OLD);
  plant('connector-demo-arrives');
  // The new version needs this name, so staging refuses before any folder is moved and the old
  // version stays complete.
  await expect(install(NEW, 2)).rejects.toThrow('连接器技能目录与已有技能冲突: connector-demo-arrives');
  expect(skills()).toEqual({ ...OLD_SKILLS, 'connector-demo-arrives': 'mine' });
  expect(entry('demo')?.version).toBe('1.0.0');

  rmSync(join(skillsDir, 'connector-demo-arrives'), { recursive: true });
  // Here the new version doesn't need the name, so the update goes through and passes the folder
  // by.
  plant('connector-demo-leaves');
  await install(NEW, 2);
  expect(skills()).toEqual({ ...NEW_SKILLS, 'connector-demo-leaves': 'mine' });
});

test('a resync restores a lost skill, but not one that the user deleted', async () => {
  const { manager, install, skills, skillsDir } = setUpManager();
  await install(OLD);
  rmSync(skillsDir, { recursive: true });
  await manager.noteSkillUninstalled('connector-demo-leaves');
  await manager.resyncSkills();
  expect(skills()).toEqual({ 'connector-demo-stays': '1.0.0' });
  // A full install, unlike a resync, also brings back the skill that was noted as uninstalled.
  await manager.install('demo');
  expect(skills()).toEqual(OLD_SKILLS);
});

/**
 * A valid journal by default, so each case breaks just the member that it overrides.
 */
const journal = (members: object) =>
  JSON.stringify({ schemaVersion: 1, id: 'demo', next: {}, changes: [], ...members });
const change = { name: 'connector-demo-stays' };

test.each([
  ['{', '连接器恢复事务损坏'],
  [journal({ id: 'other' }), '连接器恢复身份不符'],
  [journal({ changes: [{ name: 'my-own-skill' }] }), '连接器恢复路径无效'],
  [journal({ changes: [{ ...change, backup: '../..' }] }), '连接器恢复路径无效'],
  [journal({ changes: [change, change] }), '连接器恢复路径重复'],
  [undefined, '连接器恢复日志不能是链接'],
])('the journal %s blocks the connectors', async (text, message) => {
  const { manager, base, dir } = setUpManager();
  const file = join(base, 'transactions/demo.json');
  mkdirSync(join(file, '..'), { recursive: true });
  // The link's target doesn't exist. Recovery must refuse the link itself before it tries to read
  // through it.
  if (text) writeFileSync(file, text);
  else symlinkSync(join(dir, 'elsewhere'), file);
  await expect(manager.list()).rejects.toThrow(message);
});
