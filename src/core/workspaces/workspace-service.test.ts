import { mkdir, mkdtemp, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import systemPath, { basename, dirname, join, posix, win32 } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Platform, isForeignShare, noteChosenPath } from '#shell';
import { FolderRules, windowsToRuntimeHost } from './paths.ts';
import { WorkspaceService } from './workspace-service.ts';

let home: string;
let workspaces: WorkspaceService;
const logged: string[] = [];
const log = {
  info: (message: string) => logged.push(message),
  warn: (message: string) => logged.push(message),
  error: (message: string) => logged.push(message),
  writeAudit: () => {},
};

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );
const onRootReplaced = vi.fn();
let documents = 'Documents';
const defaultRoot = () => join(home, 'Documents', 'PelvoDevu工作空间');

const open = () =>
  new WorkspaceService({
    platform: {
      path: systemPath,
      documentsDir: () => join(home, documents),
    } as Platform,
    log,
    dataDir: join(home, 'data'),
    guard: { lock: async () => false, unlock: async () => {} },
    onRootReplaced,
  });

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'workspaces-'));
  documents = 'Documents';
  workspaces = open();
});

afterEach(async () => {
  // Its files may still be written in the background.
  await workspaces.leave();
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

test('rejects duplicate names and folders', async () => {
  const first = await workspaces.create(' 季度报告 ');
  expect(first).toMatchObject({ name: '季度报告', hostPath: join(defaultRoot(), '季度报告'), origin: 'app-created' });
  await expect(workspaces.create('季度报告')).rejects.toThrow('已存在同名工作空间');
  await expect(workspaces.create('另一个', `${first.hostPath}/`)).rejects.toThrow('该文件夹已是工作空间');
  await expect(workspaces.create('没有', join(home, 'nowhere'))).rejects.toThrow('所选文件夹不存在');
  await expect(workspaces.create('a/b')).rejects.toThrow('名称不能包含');

  const both = await Promise.all([workspaces.create('甲'), workspaces.create('乙')]);
  expect((await workspaces.list()).map((item) => item.name)).toEqual(['乙', '甲', '季度报告']);
  expect(both[0].id).not.toBe(both[1].id);
});

test('deletes only folders that the application created', async () => {
  const made = await workspaces.create('空的');
  const own = join(home, 'projects');
  await mkdir(own);
  const chosen = await workspaces.create('自己的', own);

  for (const { id } of [made, chosen]) await workspaces.remove(id);
  expect(await workspaces.list()).toEqual([]);
  expect(await exists(made.hostPath)).toBe(false);
  expect(await exists(own)).toBe(true);
});

test('a new project never gets the files of a folder that is there already', async () => {
  // Such as the project of a user who has signed out and deleted their data.
  await mkdir(join(defaultRoot(), '周报'), { recursive: true });
  await writeFile(join(defaultRoot(), '周报', 'notes.txt'), 'x');
  const project = await workspaces.create('周报');
  expect(basename(project.hostPath)).toBe('周报 (2)');
  await workspaces.remove(project.id);
  expect(await readFile(join(defaultRoot(), '周报', 'notes.txt'), 'utf8')).toBe('x');
});

test("a project in a scheduled task's old folder stays a project", async () => {
  const folder = join(home, '定时任务-2026-01-02-03-04-05');
  await mkdir(folder);
  const project = await workspaces.create(basename(folder), folder);
  const task = await workspaces.ensureCronWorkspace(new Date(2026, 0, 2, 3, 4, 5).getTime());
  expect(task.id).not.toBe(project.id);
  await workspaces.leave();
  expect(await open().findProject(project.id)).toEqual(project);
});

test('finishes an interrupted removal at the next sign-in, and deletes no other folder', async () => {
  // The default root was another one then.
  const left = join(home, 'D/旧项目.removed-0a1b2c3d');
  const photos = join(home, 'Photos');
  for (const folder of [join(left, 'node_modules'), photos, join(home, 'data')])
    await mkdir(folder, { recursive: true });
  await writeFile(join(home, 'data/removed-folders.json'), JSON.stringify([photos, left]));
  await workspaces.enter({ uid: '1', key: '1', root: join(home, 'data'), signal: new AbortController().signal });
  await vi.waitFor(async () => expect(await exists(left)).toBe(false));
  expect(await exists(photos)).toBe(true);
});

test('tells the user once about a corrupt registry and recovers', async () => {
  await mkdir(join(home, 'data'));
  await writeFile(join(home, 'data', 'workspaces.json'), '[{"id": "ws-1", "na');
  expect(await Promise.all([workspaces.list(), workspaces.list()])).toEqual([[], []]);
  await expect(workspaces.listForUser()).rejects.toThrow('工作空间列表已损坏');
  await workspaces.create('新的');
  expect(await workspaces.listForUser()).toHaveLength(1);
});

test('uses another location only while the root is not writable', async () => {
  await writeFile(join(home, 'Documents'), 'a file, not a folder');
  const root = join(home, 'data/users/1');
  await workspaces.enter({ uid: '1', key: '1', root, signal: new AbortController().signal });
  const task = await workspaces.createDefaultTaskWorkspace();
  expect(task.hostPath.startsWith(join(home, 'data', 'PelvoDevu工作空间'))).toBe(true);
  expect(task).toMatchObject({ kind: 'default', name: '不选择工作空间' });
  await workspaces.createDefaultTaskWorkspace();
  expect(onRootReplaced.mock.calls).toEqual([[defaultRoot(), join(home, 'data', 'PelvoDevu工作空间')]]);
  await rm(join(home, 'Documents'));
  expect(dirname((await workspaces.createDefaultTaskWorkspace()).hostPath)).toBe(defaultRoot());
  expect(workspaces.getDefaultRoot()).toBe(defaultRoot());
});

test('resolves only registered folders as the project directory', async () => {
  const { id, hostPath } = await workspaces.create('任务');
  expect(await workspaces.resolveProjectDir(id)).toBe(hostPath);
  expect(await workspaces.resolveProjectDir(undefined, `${hostPath}/`)).toBe(hostPath);
  expect(await workspaces.resolveProjectDir(undefined, '/etc')).toBeUndefined();
  expect(await workspaces.resolveProjectDir(id, '/etc')).toBe(hostPath);
});

test('compares folders by the rules of the platform', () => {
  const windows = new FolderRules(win32);
  expect(windows.same('C:\\Data', 'c:/data\\')).toBe(true);
  expect(windows.workspaceId('C:\\Data')).toBe(windows.workspaceId('c:\\data\\'));
  expect(windows.isInside('C:\\Root\\a', 'c:\\root')).toBe(true);
  expect(windows.isInside('C:\\Root', 'c:\\root')).toBe(false);
  expect(windows.isInside('C:\\Rooted', 'C:\\Root')).toBe(false);
  expect(new FolderRules(posix).same('/Data', '/data')).toBe(false);
  expect(windowsToRuntimeHost('D:\\工作\\一')).toBe('/mnt/d/工作/一');
});

test('scheduled tasks of the same second and cloud conversations have folders of their own, and keep them', async () => {
  const createdAt = new Date(2024, 0, 2, 3, 4, 5).getTime();
  const [first, second] = await Promise.all([1, 2].map(() => workspaces.ensureCronWorkspace(createdAt)));
  expect(first).toMatchObject({ name: '定时任务-2024-01-02-03-04-05', kind: 'cron', origin: 'app-created' });
  expect(basename(second!.hostPath)).toBe('定时任务-2024-01-02-03-04-05 (2)');
  await rm(first!.hostPath, { recursive: true });
  // The agent recorded the task a second later.
  expect(await workspaces.ensureCronWorkspace(createdAt + 1000, first!.id)).toEqual(first);
  expect(await exists(first!.hostPath)).toBe(true);
  // The registry was lost.
  for (const { hostPath } of [first!, second!]) await writeFile(join(hostPath, 'report.md'), 'x');
  await workspaces.leave();
  await rm(join(home, 'data/workspaces.json'));
  workspaces = open();
  expect(await workspaces.ensureCronWorkspace(createdAt, second!.id)).toMatchObject({ hostPath: second!.hostPath });

  const keys = ['a', 'b', ' a '];
  const [one, other, again] = await Promise.all(keys.map((key) => workspaces.ensureCloudDefaultTaskDir(key)));
  expect(one).toMatch(/[\\/]\d{14}$/);
  expect(other).not.toBe(one);
  expect(again).toBe(one);
  await expect(workspaces.ensureCloudDefaultTaskDir(' ')).rejects.toThrow('缺少云端会话标识');
});

test('a task of the phone that comes while the user signs out writes nothing into their data', async () => {
  const task = expect(workspaces.ensureCloudDefaultTaskDir('phone')).rejects.toThrow('用户已退出');
  await workspaces.leave();
  await task;
});

test("deletes the folders of the user's tasks that have no workspace, and nothing else", async () => {
  const task = await workspaces.createDefaultTaskWorkspace();
  const scheduled = await workspaces.ensureCronWorkspace(Date.now());
  const phoneTask = await workspaces.ensureCloudDefaultTaskDir('phone');
  const named = await workspaces.create('季度报告');
  expect(await workspaces.clearDefaultWorkspaces(join(home, 'data'))).toEqual([]);
  const folders = [task.hostPath, scheduled.hostPath, phoneTask, named.hostPath];
  expect(await Promise.all(folders.map(exists))).toEqual([false, false, false, true]);
  // If this is interrupted, the next start must still find the rest.
  expect(await workspaces.list()).toHaveLength(3);
});

test('deleting the local data includes folders that an interrupted deletion has only renamed', async () => {
  const task = await workspaces.createDefaultTaskWorkspace();
  const renamed = `${task.hostPath}.removed-0a1b2c3d`;
  await rename(task.hostPath, renamed);
  await writeFile(join(home, 'data/removed-folders.json'), JSON.stringify([renamed]));
  expect(await open().clearDefaultWorkspaces(join(home, 'data'))).toEqual([]);
  expect(await exists(renamed)).toBe(false);
});

const userOf = (key = '1') => {
  const signal = new AbortController().signal;
  return { uid: key, key, root: join(home, 'data/users', key), signal };
};
const put = async (path: string) => {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, 'x');
  return path;
};

test('folders that the application has made are found again when "Documents" has moved, as are the files in them', async () => {
  await workspaces.enter(userOf());
  const chosen = join(home, 'Documents/自选');
  await mkdir(chosen, { recursive: true });
  const made = [await workspaces.create('周报'), await workspaces.createDefaultTaskWorkspace()];
  const own = await workspaces.create('自选', chosen);
  const phoneTask = await workspaces.ensureCloudDefaultTaskDir('phone');
  const reports = await Promise.all(made.map(({ hostPath }) => put(join(hostPath, '报告/一月.md'))));
  const moved = (path: string) => path.replace('/Documents/', '/OneDrive/');

  const move = async (from: string, to: string) => {
    await workspaces.leave();
    await rename(join(home, from), join(home, to));
    documents = to;
    await workspaces.enter(userOf());
    return new Map((await workspaces.list()).map(({ id, hostPath }) => [id, hostPath]));
  };
  const listed = await move('Documents', 'OneDrive');
  expect(made.map(({ id }) => listed.get(id))).toEqual(made.map(({ hostPath }) => moved(hostPath)));
  expect(listed.get(own.id)).toBe(chosen);
  expect(await workspaces.ensureCloudDefaultTaskDir('phone')).toBe(moved(phoneTask));
  const others = ['一月.md', 'https://a.example/一月.md', join(home, 'Documents/一月.md')];
  const named = [...reports, ...others];
  expect(await Promise.all(named.map((path) => workspaces.presentPath(path)))).toEqual([
    ...reports.map(moved),
    ...others,
  ]);

  // The agent has written to the folder that it knows.
  await put(reports[0]!);
  expect(await workspaces.presentPath(reports[0]!)).toBe(reports[0]);
  await rm(join(home, 'Documents'), { recursive: true });

  const returned = await move('OneDrive', 'Documents');
  expect(made.map(({ id }) => returned.get(id))).toEqual(made.map(({ hostPath }) => hostPath));
  // The files in it may be the user's by now.
  await workspaces.remove(made[0]!.id);
  expect(await exists(reports[0]!)).toBe(true);
});

test('a task that goes on while "Documents" moves keeps its folder', async () => {
  await workspaces.enter(userOf());
  const tasks = [await workspaces.createDefaultTaskWorkspace(), await workspaces.createDefaultTaskWorkspace()];
  await Promise.all(tasks.map(({ hostPath }) => put(join(hostPath, '报告.md'))));
  await rename(join(home, 'Documents'), join(home, 'OneDrive'));
  // The system still names the old place.
  await workspaces.requireFolder(tasks[0]!.hostPath);
  documents = 'OneDrive';
  const folders = await Promise.all(tasks.map(({ hostPath }) => workspaces.followFolder(hostPath)));
  expect(await Promise.all(folders.map((folder) => exists(join(folder, '报告.md'))))).toEqual([true, true]);
});

test.each([
  ['Documents/PelvoDevu工作空间', '工作'],
  ['C/工作', 'D/工作'],
])("a project whose folder in %j is gone isn't taken for the user's own folder in %j", async (before, after) => {
  await workspaces.enter(userOf());
  await workspaces.setDefaultTaskRoot(join(home, before));
  const projects = [await workspaces.create('周报'), await workspaces.create('报表')];
  for (const { name } of projects) await put(join(home, after, name, '自己的.md'));
  await workspaces.setDefaultTaskRoot(join(home, after));
  // The other one is empty.
  await rm(projects[0]!.hostPath, { recursive: true });
  await workspaces.leave();

  await workspaces.enter(userOf());
  expect(await workspaces.list()).toEqual(projects.toReversed());
});

test('a copy that was kept in the old place can become a project of its own', async () => {
  await workspaces.enter(userOf());
  const moved = await workspaces.create('周报');
  await workspaces.leave();
  await rename(join(home, 'Documents'), join(home, 'OneDrive'));
  documents = 'OneDrive';
  await workspaces.enter(userOf());
  await mkdir(moved.hostPath, { recursive: true });
  const copy = await workspaces.create('旧周报', moved.hostPath);
  const folders = [copy, moved].map(({ id }) => workspaces.resolveProjectDir(id));
  expect(await Promise.all(folders)).toEqual([moved.hostPath, moved.hostPath.replace('/Documents/', '/OneDrive/')]);
});

test("a network share that the user has chosen stays theirs after a restart, and isn't the next user's", async () => {
  const file = '\\\\nas\\team\\预算.xlsx';
  await workspaces.enter(userOf());
  expect(isForeignShare(file)).toBe(true);
  noteChosenPath(file);
  const seen = [isForeignShare(file)];
  for (const key of ['2', '1']) {
    await workspaces.leave();
    workspaces = open();
    await workspaces.enter(userOf(key));
    seen.push(isForeignShare(file));
  }
  expect(seen).toEqual([false, true, false]);
});

test('two tasks whose folders are gone never get the same one', async () => {
  const { root } = userOf();
  await mkdir(root, { recursive: true });
  await mkdir(join(defaultRoot(), '周报'), { recursive: true });
  const tasks = ['C', 'D'].map((drive) => {
    const hostPath = join(home, drive, '周报');
    return { id: drive, name: '周报', hostPath, runtimePath: hostPath, kind: 'default', origin: 'app-created' };
  });
  await writeFile(join(root, 'workspaces.json'), JSON.stringify(tasks));
  await workspaces.enter(userOf());
  const folders = (await workspaces.list()).map(({ hostPath }) => hostPath);
  expect(folders.filter((folder) => folder === join(defaultRoot(), '周报'))).toHaveLength(1);
});

test("users who give their projects the same name get folders of their own, and nobody deletes another's", async () => {
  const signIn = (key: string) => workspaces.enter(userOf(key));
  await signIn('1');
  const first = await workspaces.create('周报');
  const task = await workspaces.createDefaultTaskWorkspace();
  await signIn('2');
  const second = await workspaces.create('周报');
  expect([first, second].map(({ hostPath }) => basename(hostPath))).toEqual(['周报', '周报 (2)']);

  // Earlier versions gave both the same folder, and a user can also choose it.
  const shared = [first.hostPath, task.hostPath];
  for (const [index, path] of shared.entries()) await workspaces.create(`共用${index}`, path);
  await signIn('1');
  await workspaces.remove(first.id);
  await workspaces.clearDefaultWorkspaces(join(home, 'data/users/1'));
  expect(await Promise.all(shared.map(exists))).toEqual([true, true]);
});

test('tasks that are started in the same second get folders of their own', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const tasks = await Promise.all([1, 2].map(() => workspaces.createDefaultTaskWorkspace()));
  const phoneTask = await workspaces.ensureCloudDefaultTaskDir('phone');
  expect(new Set([...tasks.map(({ hostPath }) => hostPath), phoneTask]).size).toBe(3);
});

test("keeps a task's folder in which the user has made a folder a workspace of its own", async () => {
  const [first, second] = [await workspaces.create('甲'), await workspaces.createDefaultTaskWorkspace()];
  const projects = [first, second].map(({ hostPath }) => join(hostPath, '项目'));
  for (const [index, project] of projects.entries()) {
    await mkdir(project);
    await workspaces.create(`项目${index}`, project);
  }
  await workspaces.remove(first.id);
  await workspaces.clearDefaultWorkspaces(join(home, 'data'));
  expect(await Promise.all(projects.map(exists))).toEqual([true, true]);
});

test('removes the folder of a scheduled task only if it is empty', async () => {
  const { id, hostPath } = await workspaces.ensureCronWorkspace(Date.now());
  await writeFile(join(hostPath, 'report.md'), 'x');
  await workspaces.releaseCronWorkspace(id);
  expect(await workspaces.list()).toHaveLength(1);
  await rm(join(hostPath, 'report.md'));
  await workspaces.releaseCronWorkspace(id);
  expect([await workspaces.list(), await exists(hostPath)]).toEqual([[], false]);
});

test('a scheduled task can work in a project, whose folder stays when the task is released', async () => {
  const [project, task] = [await workspaces.create('甲'), await workspaces.createDefaultTaskWorkspace()];
  expect(await Promise.all([project, task].map(({ id }) => workspaces.findProject(id)))).toEqual([project, undefined]);
  await workspaces.releaseCronWorkspace(project.id);
  expect(await exists(project.hostPath)).toBe(true);
  await rm(project.hostPath, { recursive: true });
  expect(await workspaces.findProject(project.id)).toBeUndefined();
});

test('finds the workspaces whose folder is gone', async () => {
  const kept = await workspaces.create('甲');
  const lost = await workspaces.create('乙');
  await rm(lost.hostPath, { recursive: true });
  expect(await workspaces.findMissing([kept.id, lost.id])).toEqual([lost.id]);
  expect(await workspaces.ensureHostDir(lost.id)).toBe(true);
  expect(await workspaces.findMissing([kept.id, lost.id])).toEqual([]);
});

test('a turn creates the missing folder of a single task again, but not that of a project', async () => {
  const [project, task] = [await workspaces.create('甲'), await workspaces.createDefaultTaskWorkspace()];
  for (const { hostPath } of [project, task]) {
    await workspaces.requireFolder(hostPath);
    await rm(hostPath, { recursive: true });
  }
  await workspaces.requireFolder(task.hostPath);
  await expect(workspaces.requireFolder(project.hostPath)).rejects.toMatchObject({ code: 'WORKSPACE_FOLDER_MISSING' });
  expect(await Promise.all([project, task].map(({ hostPath }) => exists(hostPath)))).toEqual([false, true]);
});

test("a task's folder that the user has moved to the new default root is found there by the next turn", async () => {
  const [moved, left] = [await workspaces.createDefaultTaskWorkspace(), await workspaces.createDefaultTaskWorkspace()];
  const root = join(home, '成果');
  await workspaces.setDefaultTaskRoot(root);
  const target = join(root, basename(moved.hostPath));
  await rename(moved.hostPath, target);
  expect(await workspaces.followFolder(moved.hostPath)).toBe(target);
  expect(await workspaces.followFolder(left.hostPath)).toBe(left.hostPath);
  expect(await workspaces.resolveProjectDir(moved.id)).toBe(target);
});

test("a deleted task's folder goes only if it is empty and no project", async () => {
  const [used, empty] = [await workspaces.createDefaultTaskWorkspace(), await workspaces.createDefaultTaskWorkspace()];
  const project = await workspaces.create('甲');
  await writeFile(join(used.hostPath, '起诉状.md'), 'x');
  const ids = [used, empty, project].map(({ id }) => id);
  await Promise.allSettled(ids.map((id) => workspaces.releaseTaskFolder(id)));
  expect((await workspaces.list()).map(({ id }) => id)).toEqual([project.id, used.id]);
  expect(await Promise.all([used, empty, project].map(({ hostPath }) => exists(hostPath)))).toEqual([
    true,
    false,
    true,
  ]);
});

test('changes the default root only to a safe, writable folder', async () => {
  const chosen = join(home, '成果');
  await workspaces.setDefaultTaskRoot(` ${chosen} `);
  expect((await workspaces.createDefaultTaskWorkspace()).hostPath.startsWith(chosen)).toBe(true);
  await writeFile(join(home, 'file'), '');
  for (const refused of ['/', 'relative', homedir(), join(home, 'file')]) {
    await expect(workspaces.setDefaultTaskRoot(refused)).rejects.toThrow();
  }
  expect(workspaces.getDefaultRoot()).toBe(chosen);
  await workspaces.setDefaultTaskRoot('');
  expect(workspaces.getDefaultRoot()).toBe(defaultRoot());
});
