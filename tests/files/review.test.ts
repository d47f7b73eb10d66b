import { execFileSync } from 'node:child_process';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { processesOf } from '../support/processes.ts';

declare const zarn: ZarnApi;

let folder: string;
let owner: { workspaceId: string };

const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: 'pipe' }).trim();

setUpJourney({
  async prepare() {
    folder = join(computer.dir, '官网 改版');
    await mkdir(join(folder, '文案'), { recursive: true });
    await writeFile(join(folder, '文案/首页.md'), '欢迎\n联系我们\n');
    await writeFile(join(folder, 'old name.txt'), 'one\ntwo\nthree\n');
    await writeFile(join(folder, 'logo.png'), Buffer.from([0x89, 0x50, 0, 1]));
    git('init', '--quiet', '--initial-branch=main');
    for (const [name, value] of [
      ['user.name', '小林'],
      ['user.email', 'lin@example.com'],
    ])
      git('config', name!, value!);
    git('add', '.');
    git('commit', '--quiet', '-m', '初稿');
  },
});
beforeAll(async () => {
  const workspaceId = await page.evaluate(async (path) => (await zarn.workspaces.create('官网', path)).id, folder);
  owner = { workspaceId };
});

const failure = (run: Promise<unknown>) =>
  run.then(
    () => 'no failure',
    (error: Error) => error.message,
  );
const switchTo = (ref: string) =>
  page.evaluate(([own, name]) => zarn.review.switchBranch(own, name), [owner, ref] as const);

test('a review shows changes since the last commit and pushes updates', async () => {
  expect(await page.evaluate((own) => zarn.review.getDiff(own), owner)).toEqual({ type: 'list', turns: [] });
  const next = await page.evaluateHandle(async (own) => {
    const { watchId, branch } = await zarn.review.watch(own);
    const changed = new Promise<boolean>((resolve) =>
      zarn.review.onChanged((push) => resolve(push.watchId === watchId)),
    );
    return { branch, changed };
  }, owner);

  await writeFile(join(folder, '文案/首页.md'), '欢迎光临\n联系我们\n');
  await writeFile(join(folder, '文案/新页.md'), '一\n二\n');
  await writeFile(join(folder, 'logo.png'), Buffer.from([0x89, 0x50, 0, 2]));
  await rename(join(folder, 'old name.txt'), join(folder, '新名.txt'));
  git('add', '--all', 'old name.txt', '新名.txt');
  expect(await next.evaluate(({ changed }) => changed)).toBe(true);
  expect(await next.evaluate(({ branch }) => branch)).toBe('main');

  const { gitDiff } = await page.evaluate((own) => zarn.review.getDiff(own), owner);
  expect(gitDiff!.stats).toEqual({ filesChanged: 4, linesAdded: 3, linesRemoved: 1 });
  const files = Object.entries(gitDiff!.files).map(([path, { status, isBinary, isUntracked, hunks }]) => [
    basename(path),
    status,
    { isBinary, isUntracked },
    hunks.flatMap(({ lines }) => lines),
  ]);
  const plain = { isBinary: false, isUntracked: false };
  expect(Object.keys(gitDiff!.files)).toContain(join(folder, '文案/首页.md'));
  expect(files).toEqual([
    ['logo.png', 'modified', { ...plain, isBinary: true }, []],
    ['首页.md', 'modified', plain, ['-欢迎', '+欢迎光临', ' 联系我们']],
    ['新名.txt', 'renamed', plain, []],
    ['新页.md', 'added', { ...plain, isUntracked: true }, ['+一', '+二']],
  ]);
});

test('switching branches works unless it would overwrite local changes', async () => {
  git('add', '.');
  git('commit', '--quiet', '-m', '改版');
  git('branch', '上线');
  git('checkout', '--quiet', '-b', 'draft', 'HEAD~1');
  expect(await page.evaluate((own) => zarn.review.listBranches(own), owner)).toEqual({
    current: 'draft',
    local: ['draft', 'main', '上线'].map((name) => ({ name, checkoutRef: `refs/heads/${name}` })),
    remote: [],
  });

  const text = join(folder, '文案/首页.md');
  await writeFile(text, '我自己的话\n');
  expect(await failure(switchTo('refs/heads/上线'))).toContain('请先提交或还原未提交的变更');
  // A file path must not be accepted as a ref.
  expect(await failure(switchTo('文案/首页.md'))).not.toBe('no failure');
  expect(await failure(switchTo('refs/heads/--force'))).toContain('引用无效');
  expect(await readFile(text, 'utf8')).toBe('我自己的话\n');

  git('checkout', '--quiet', '.');

  const task = await page.evaluate(async ({ workspaceId }) => {
    const { id } = await zarn.chat.createConversation(undefined, workspaceId, 'code');
    await zarn.chat.send(id, '长答案，慢', { workspaceId, permissionProfile: 'default' });
    return id;
  }, owner);
  expect(await failure(switchTo('refs/heads/上线'))).toContain('有任务正在这个文件夹中工作');
  await page.evaluate((id) => zarn.chat.abort(id), task);
  await expect.poll(() => page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  await switchTo('refs/heads/上线');
  expect([git('branch', '--show-current'), await readFile(text, 'utf8')]).toEqual(['上线', '欢迎光临\n联系我们\n']);
});

test('the agent returns the diff of a conversation and the gateway pushes changes', async ({ skip }) => {
  skip(process.platform !== 'linux');
  const watch = await page.evaluateHandle(async ({ workspaceId }) => {
    const { id: conversationId } = await zarn.chat.createConversation(undefined, workspaceId, 'code');
    const kinds: string[] = [];
    zarn.chat.onWorkspaceDiff(({ kind }) => kinds.push(kind));
    const start = () => zarn.chat.watchWorkspaceDiff({ conversationId });
    return { kinds, start, read: () => zarn.chat.getWorkspaceDiff({ conversationId }) };
  }, owner);
  expect(await watch.evaluate(({ start }) => start())).toMatchObject({ branch: '上线' });
  const kinds = () => watch.evaluate((one) => one.kinds.join());
  await writeFile(join(folder, '文案/首页.md'), '请进\n');
  await expect.poll(kinds).toBe('project.git.diff_changed');
  expect(await watch.evaluate(({ read }) => read())).toMatchObject({ patch: expect.stringContaining('+请进') });

  const gateway = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-gateway'));
  process.kill(gateway!.pid, 'SIGKILL');
  await expect.poll(kinds).toBe('project.git.diff_changed,lost');
  expect(await watch.evaluate(({ start }) => start())).toMatchObject({ branch: '上线' });
  git('checkout', '--quiet', '.');
  await expect.poll(kinds).toBe('project.git.diff_changed,lost,project.git.diff_changed');
});

test('a terminal runs in the workspace folder, and closing it ends its child processes', async ({ skip }) => {
  skip(process.platform !== 'linux');
  const terminal = await page.evaluateHandle(async (own) => {
    let text = '';
    const waiting = new Set<() => void>();
    zarn.terminal.onData((data) => {
      text += data.text;
      waiting.forEach((check) => check());
    });
    const { id, cwd, pty } = await zarn.terminal.open(own);
    const see = (wanted: string) =>
      new Promise<void>((resolve) => {
        const check = () => {
          if (!text.includes(wanted)) return;
          waiting.delete(check);
          resolve();
        };
        waiting.add(check);
        check();
      });
    return { id, cwd, pty, see, type: (line: string) => zarn.terminal.write(id, line) };
  }, owner);
  const type = (line: string) => terminal.evaluate((one, text) => one.type(text), line);
  const see = (text: string) => terminal.evaluate((one, wanted) => one.see(wanted), text);

  expect(await terminal.evaluate(({ cwd, pty }) => ({ cwd, pty }))).toEqual({ cwd: folder, pty: true });
  await type('echo "在$((1+1))" && ls 文案\n');
  await see('在2');
  await see('新页.md');

  const SLEEPER = 'sleep 4321';
  const sleepers = () => processesOf(folder).filter(({ command }) => command === SLEEPER);
  await type(`echo go$((2+2)); ${SLEEPER}; echo back$((3+3))\n`);
  await see('go4');
  await expect.poll(sleepers).toHaveLength(1);
  await type('\x03');
  await expect.poll(sleepers).toHaveLength(0);
  await type('echo alive$((4+4))\n');
  await see('alive8');

  await type(`(trap '' HUP; ${SLEEPER}) &\n`);
  await expect.poll(sleepers).toHaveLength(1);
  await page.reload();
  await expect.poll(sleepers).toHaveLength(0);

  await page.evaluate(async (own) => {
    const { id } = await zarn.terminal.open(own);
    await zarn.terminal.write(id, "(trap '' HUP; sleep 4321) &\n");
  }, owner);
  await expect.poll(sleepers).toHaveLength(1);
  await computer.closeWindow(page);
  expect(processesOf(computer.dir)).toEqual([]);
});
