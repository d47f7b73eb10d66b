/*
 * Carries out the things a user does in a day, such as turns, transfers, installs and edits, and
 * records after each success a fact that must hold from then on. An operation gets the shared
 * `Day` and its own `Trace`, drives the application through `day.page` or the phone, and stores
 * its claim with `confirm` once the application has answered. The caller tests those facts later,
 * after a process was killed or a user signed out, with the `Day` of that moment. An operation
 * that fails or gets no success simply adds no claim. Claims about the same thing share a key, so
 * the newest replaces the one before.
 */
import { execFile } from 'node:child_process';
import { mkdir, readFile, readdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { DATA_DIR_NAME } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { ZarnApi } from '#shared/bridge/contract';
import type { SettledPath } from '#shared/bridge/files';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import type { PhoneLink } from '../../dev/cloud/phone/page/phone-link.ts';
import { answerText } from '../../dev/cloud/topics/topic.ts';
import { uidToKey } from '../../src/core/base/data-dir/user-root.ts';
import type { TestComputer } from '../support/application.ts';
import { wordDocument } from '../support/office.ts';

declare const zarn: ZarnApi;

const TURN_TIMEOUT_MS = 120_000;

/** What the application has told the user. It must stay true, whatever is killed. */
export interface Fact {
  text: string;
  /**
   * Gets the `Day` of the moment of the check, because the page in use when the fact was recorded
   * may be gone by then. It may also reject, for example when a file is missing.
   */
  isTrue(day: Day): Promise<boolean>;
}

/** What the operations of a working day need, and what they were told. */
export interface Day {
  computer: TestComputer;
  /**
   * Only these two methods, so that `main.ts` can put in a stub that rejects once the user has
   * signed out.
   */
  page: Pick<Page, 'evaluate' | 'evaluateHandle'>;
  phone: PhoneLink;
  workspaceId: string;
  /** The newest fact about each thing, by its name. */
  facts: Map<string, Fact>;
}

/** The number of the operation, and a word that everything it leaves behind contains. */
interface Trace {
  run: number;
  /**
   * The closing letter in a mark such as `run-1x` keeps it from matching inside `run-12x`.
   */
  mark: string;
}

export type Operation = (day: Day, trace: Trace) => Promise<void>;

export function userRoot({ computer }: Pick<Day, 'computer'>, account: 0 | 1 = 0): string {
  return join(computer.dataDir, DATA_DIR_NAME, 'users', uidToKey(ACCOUNTS[account].uid));
}

const folderOf = ({ computer }: Pick<Day, 'computer'>) => join(computer.dir, '工作');
const drive = ({ computer }: Day) => computer.development.cloud.drives.of(ACCOUNTS[0].uid);
const contentOf = (name: string) => `${name}\n`.repeat(60_000);

/**
 * Call it only after the application has reported success. `about` is the key: a second fact with
 * the same key replaces the first, while the default, the text itself, keeps facts apart.
 */
function confirm(day: Day, text: string, isTrue: Fact['isTrue'], about = text): void {
  day.facts.set(about, { text, isTrue });
}

/**
 * Polls every 50 ms, and passes on an error of the condition at once. `main.ts` looks for the
 * words "never ended" in the message to tell a hang from an operation that a kill has cut off, so
 * both must change together.
 */
async function waitFor(what: string, condition: () => boolean | Promise<boolean>): Promise<void> {
  const deadline = Date.now() + TURN_TIMEOUT_MS;
  while (!(await condition())) {
    if (Date.now() > deadline) throw new Error(`${what} never ended`);
    await sleep(50);
  }
}

async function titles({ page }: Day): Promise<string[]> {
  return (await page.evaluate(() => zarn.chat.listConversations())).conversations.map(({ title }) => title);
}

let creation = Promise.resolve('');

/** The active framework decides where a conversation is created, so only one is created at a time. */
function createConversation({ page }: Day, title: string, framework: 'rezuvevoviz' | 'cloud'): Promise<string> {
  // The switch and the creation form one step. If two of them overlapped, a conversation could be
  // created under the framework that the other had just chosen.
  const create = () =>
    page.evaluate(
      async ([name, id]) => {
        await zarn.framework.switch(id);
        return (await zarn.chat.createConversation(name, undefined, 'devu')).id;
      },
      [title, framework] as const,
    );
  // `create` is passed for both outcomes, so a creation that failed doesn't block the next one.
  // The caller still gets the error of its own creation.
  creation = creation.then(create, create);
  return creation;
}

/** Returns the type of the event that ended the turn. */
async function runTurn(day: Day, id: string, text: string): Promise<string | undefined> {
  // A handle keeps `seen` alive in the page, where the listener goes on writing to it. With
  // `evaluate`, the test would get a copy that never changes.
  const turn = await day.page.evaluateHandle(
    async ([conversationId, question]) => {
      await zarn.permissions.setLimit(conversationId, 'full_access');
      const seen: { end?: string } = {};
      // Listens before the question is sent, so that a turn that ends quickly isn't missed. Other
      // conversations stream at the same time, hence the comparison of ids.
      zarn.chat.onStream(({ conversationId: other, type }) => {
        if (other === conversationId && ['done', 'error', 'aborted'].includes(type)) seen.end = type;
      });
      await zarn.chat.send(conversationId, question, { permissionProfile: 'full_access' });
      return seen;
    },
    [id, text] as const,
  );
  // Recorded as soon as the send is accepted, before the turn ends: the question must survive even
  // if the answer doesn't.
  confirm(day, `"${text}" was sent`, async ({ page }) => {
    const messages = await page.evaluate((conversationId) => zarn.chat.getMessages(conversationId, 0), id);
    return JSON.stringify(messages).includes(text);
  });
  let end: string | undefined;
  await waitFor(`The turn "${text}"`, async () => (end = await turn.evaluate((seen) => seen.end)) !== undefined);
  return end;
}

async function runLocalTurn(day: Day, { mark }: Trace): Promise<void> {
  const name = `${mark}.md`;
  const id = await createConversation(day, mark, 'rezuvevoviz');
  // A turn that ended with an error or was aborted promises no file.
  if ((await runTurn(day, id, `写文件：${name}`)) !== 'done') return;
  const place = await day.page.evaluate((each) => zarn.workspaces.resolveConversationDirectory(each), id);
  confirm(day, `the agent wrote ${name}`, async () => {
    return place.ok && (await readFile(join(place.hostPath!, name), 'utf8')).includes('工作总结');
  });
}

async function runCloudTurn(day: Day, { mark }: Trace): Promise<void> {
  await runTurn(day, await createConversation(day, mark, 'cloud'), `调研 ${mark}`);
}

async function runPhoneTurn(day: Day, { run, mark }: Trace): Promise<void> {
  const { computer, phone } = day;
  const [desktop] = phone.getState().computers;
  if (!desktop) return;
  const text = `列出文件 ${mark}`;
  // Operations that start in the same millisecond still get different ids, because their numbers
  // differ.
  const place = { conv_id: String(Date.now() + run), sandboxtype: desktop.deviceId };
  phone.prompt({ ...place, permission_mode: 'full_access' }, text);
  const turn = () =>
    computer.development.cloud.topics
      .find(ACCOUNTS[0].uid, place.conv_id)
      ?.interactions.find((each) => each.finish_time);
  await waitFor(`The phone turn "${text}"`, () => turn() !== undefined);
  if (!answerText(turn()!).includes('文件夹')) return;
  confirm(day, `"${text}" is listed`, async (now) => (await titles(now)).includes(text));
}

async function installSkill(day: Day, { run }: Trace): Promise<void> {
  // Takes turns by remainder: run 7 gives 1, which is `meeting-minutes`. The gallery then offers
  // that skill in version 7.
  const slug = ['table-analysis', 'meeting-minutes', 'commit-message'][run % 3]!;
  day.computer.development.cloud.control.gallery.versions[slug] = run;
  await day.page.evaluate(async (wanted) => {
    const { columns } = await zarn.skills.queryMarketPage([]);
    const skill = columns.flatMap(({ contents }) => contents).find((item) => item.slug === wanted)!;
    await zarn.skills.installMarketSkill({ ...skill, packUrl: skill.packUrl! });
  }, slug);
  const isInstalled = async ({ page }: Day) => {
    const text = await readFile(join(resolveDovrinSkillsDir(userRoot(day)), slug, 'SKILL.md'), 'utf8');
    const found = (await page.evaluate(() => zarn.skills.list())).find(({ id, slug: name }) => (name ?? id) === slug);
    // A later operation may have installed a newer version before the check, so version 10
    // satisfies the fact of run 7. Text without a version gives `NaN`, which fails the comparison.
    return Number(/第 (\d+) 版/.exec(text)?.[1]) >= run && found?.source === 'market';
  };
  confirm(day, `${slug} ${run} was installed`, isInstalled, slug);
}

/** Installs it anew each time, and calls it as the agent does. */
async function useConnector(day: Day, { run }: Trace): Promise<void> {
  const id = 'text-tools';
  // The connector is gone between `unbind` and `install`, so the earlier claim is withdrawn first.
  // A kill in between then breaks no promise.
  day.facts.delete(id);
  await day.page.evaluate(async (connector) => {
    await zarn.connectors.loadDirectory();
    await zarn.connectors.unbind(connector).catch(() => undefined);
    await zarn.connectors.install(connector);
  }, id);
  const shim = join(userRoot(day), 'connectors-v2/bin', `znw-${id}.cjs`);
  const call = async () => {
    const { stdout } = await promisify(execFile)(process.execPath, [shim, 'count', 'x'.repeat(run)]);
    return stdout.includes(`"characters":${run}`);
  };
  confirm(day, 'the connector was installed', call, id);
  // Starts the tool's process during the operation itself; the fact alone would start it only at
  // the check.
  await call();
}

async function upload(day: Day, { mark }: Trace): Promise<void> {
  const path = join(folderOf(day), `上传 ${mark}.txt`);
  await writeFile(path, contentOf(mark));
  const result = await day.page.evaluate(async (file) => {
    await zarn.files.admitPaths([file]);
    return zarn.cloudFiles.upload({ path: file as SettledPath });
  }, path);
  if (!result.ok) return;
  confirm(day, `${path} was uploaded`, async () => {
    return (await readFile(drive(day).contentFile(result.fileId), 'utf8')) === contentOf(mark);
  });
}

async function download(day: Day, { mark }: Trace): Promise<void> {
  const name = `下载 ${mark}.txt`;
  const { id, size } = drive(day).addFile(name, contentOf(mark));
  const result = await day.page.evaluate((input) => zarn.cloudFiles.download(input), { id, name, size });
  if (!result.ok) return;
  confirm(day, `${name} was downloaded`, async () => (await readFile(result.path, 'utf8')) === contentOf(mark));
}

/** Whatever has its final name must be complete, even if the download was never confirmed. */
export async function findPartialDownloads(day: Day): Promise<string[]> {
  // Searches the whole folder of the user and takes the expected content from the mark in the
  // name: `下载 run-12x.txt` must equal `contentOf('run-12x')`. A file with this prefix but no mark
  // would make it throw.
  const entries = await readdir(userRoot(day), { recursive: true, withFileTypes: true });
  const files = entries.filter(({ name }) => name.startsWith('下载 '));
  const checked = files.map(async ({ parentPath, name }) => {
    const mark = /run-\d+x/.exec(name)![0];
    const path = join(parentPath, name);
    return (await readFile(path, 'utf8')) === contentOf(mark) ? [] : [path];
  });
  return (await Promise.all(checked)).flat();
}

async function saveInEditor(day: Day, { run }: Trace): Promise<void> {
  const name = `草稿 ${run % 3}.txt`;
  const path = join(folderOf(day), name);
  // Six digits give all versions the same length, so run 7 becomes `000007` and every file has
  // 420,000 bytes. The size therefore can't reveal a mix of two versions; only the comparison of
  // the content can.
  const text = contentOf(String(run).padStart(6, '0'));
  if (!(await stat(path).catch(() => undefined))) await writeFile(path, text);
  const result = await day.page.evaluate(
    ([workspaceId, file, content]) => zarn.files.writeEditorFile(workspaceId, file, { base64: btoa(content) }),
    [day.workspaceId, name, text] as const,
  );
  if (!result.ok) return;
  const isWhole = async () => {
    const saved = await readFile(path, 'utf8');
    const [line = ''] = saved.split('\n');
    // The first line names the version, and the rest must repeat it. For run 7, a file full of
    // `000010` passes as a newer save, but one that changes from `000007` to `000010` halfway
    // fails.
    return Number(line) >= run && saved === contentOf(line);
  };
  confirm(day, `version ${run} of ${name} was saved`, isWhole, name);
}

async function runScheduledTask(day: Day, { run, mark }: Trace): Promise<void> {
  const input = {
    name: mark,
    prompt: `写文件：${mark}.md`,
    schedule: { kind: 'interval', everyMs: 3_600_000 },
  } as const;
  const { id } = await day.page.evaluate((task) => zarn.cron.create(task), input);
  const isListed = async ({ page }: Day) =>
    (await page.evaluate(() => zarn.cron.list())).some((task) => task.id === id);
  confirm(day, `the task ${mark} was created`, isListed, mark);
  await day.page.evaluate((task) => zarn.cron.runNow(task), id);
  await waitFor(`The run of ${mark}`, async () => {
    const runs = await day.page.evaluate((task) => zarn.cron.listRuns(task), id);
    return runs.some(({ status }) => status === 'success' || status === 'failed');
  });
  // Odd runs keep their task, so that later checks cover its survival; even runs go on to remove
  // it.
  if (run % 2) return;
  // Withdrawn before the removal starts. If a kill interrupts it, the task may be there or not,
  // and neither counts as a fault.
  day.facts.delete(mark);
  await day.page.evaluate((task) => zarn.cron.remove(task), id);
  confirm(day, `the task ${mark} was removed`, async (now) => !(await isListed(now)), mark);
}

async function previewDocument(day: Day, { mark }: Trace): Promise<void> {
  const name = `报告 ${mark}.docx`;
  await writeFile(join(folderOf(day), name), wordDocument([mark]));
  const isShown = async ({ page, workspaceId }: Day) =>
    (await page.evaluate(([id, path]) => zarn.files.readPreview(id, path), [workspaceId, name] as const)).ok;
  // Claims only what worked once. The fixed key means that just the newest document is checked
  // again.
  if (await isShown(day)) confirm(day, `${name} was shown`, isShown, 'preview');
}

async function renameAndDelete(day: Day, { run, mark }: Trace): Promise<void> {
  const id = await createConversation(day, `旧名 ${mark}`, 'rezuvevoviz');
  const question = `你好 ${mark}`;
  await runTurn(day, id, question);
  const title = `新名 ${mark}`;
  await day.page.evaluate(([each, name]) => zarn.chat.renameConversation(each, name), [id, title] as const);
  confirm(day, `"${title}" was renamed`, async (now) => (await titles(now)).includes(title), title);
  if (run % 2) return;
  day.facts.delete(title);
  // Must match the key that `runTurn` builds from the question. Otherwise the deleted conversation
  // would be reported as a lost message.
  day.facts.delete(`"${question}" was sent`);
  await day.page.evaluate((each) => zarn.chat.deleteConversation(each), id);
  confirm(day, `"${title}" was deleted`, async (now) => !(await titles(now)).includes(title), title);
}

async function useBrowser(day: Day, { mark }: Trace): Promise<void> {
  const { web } = day.computer.development.cloud;
  await runTurn(day, await createConversation(day, mark, 'rezuvevoviz'), `网页报名 ${web}form ${mark}`);
}

/**
 * The names are also the values of the `operations` option, and `BRIEF_ROLES` in `main.ts` refers
 * to three of them. Their order decides what a given seed picks.
 */
export const OPERATIONS: Record<string, Operation> = {
  'local turn': runLocalTurn,
  'cloud turn': runCloudTurn,
  'phone turn': runPhoneTurn,
  'skill install': installSkill,
  connector: useConnector,
  upload,
  download,
  'editor save': saveInEditor,
  'scheduled run': runScheduledTask,
  conversion: previewDocument,
  'rename and delete': renameAndDelete,
  'web page': useBrowser,
};

/** Registers the folder that the files of the day are in. */
export async function openWorkspace(computer: TestComputer, page: Page): Promise<string> {
  const folder = folderOf({ computer });
  await mkdir(folder, { recursive: true });
  return page.evaluate(async (path) => (await zarn.workspaces.create('工作', path)).id, folder);
}
