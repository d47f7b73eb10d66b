/*
 * Plays one user's day in a real window on a screen of its own: install a skill, have a report
 * made from a workbook, edit it, upload and schedule it, and go on from the phone, the cloud and a
 * web form. The tests are steps of one story and share the page, the task named by `TASK` and the
 * file named by `REPORT`, so a step can't run alone or move. Near the end a second user signs in
 * and must see none of it, and then the first user must have it back.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { xlsxOf } from '#shared/workbook/testing/xlsx';
import { card, openTasksPage, save, startNewTask } from '../cron/tasks-page.ts';
import { wordPane } from '../editors/word-files.ts';
import { phoneButton, phoneSays, waitForChannel } from '../phone/both-devices.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { button, openMyFiles, shown, storedDrive, switchUser } from '../support/drive.ts';
import { computer, fakeProgram, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';
import { Screen, canShowWindows } from '../support/screen.ts';

const screen = new Screen();
const QUESTION = '按地区做报告';
/** The question names its file. */
const TASK = `四季度明细.xlsx ${QUESTION}`;
const REPORT = '四季度明细报告.docx';
/**
 * The two amounts add up to 2140 + 1265 = 3405, with 华东 the higher. The report is checked against
 * exactly this.
 */
const SALES = xlsxOf([
  {
    rows: [
      ['地区', '销售额'],
      ['华东', 2140],
      ['华南', 1265],
    ],
  },
]);

const link = (name: string) => page.getByRole('link', { name, exact: true });
const openPage = (name: string) => page.getByRole('navigation', { name: '页面' }).getByRole('link', { name }).click();
const skillCard = (name: string) =>
  page.getByRole('list', { name: '技能', exact: true }).getByTestId('skill-card').filter({ hasText: name });
const connectorCard = (name: string) => page.getByTestId('connector-card').filter({ hasText: name });
const finished = () => headline(page).filter({ hasText: '已完成' }).waitFor();
const fileCard = (name: string) => page.getByTestId('file-card').filter({ hasText: name });
const inDocument = (text: string) =>
  wordPane(page).locator('.docx-paragraph-fragment').filter({ hasText: text }).last();

async function clickInDocument(text: string): Promise<void> {
  // The editor lays its own layers over the text, so this clicks a point and not an element.
  const { x, y, height } = (await inDocument(text).getByText(text).last().boundingBox())!;
  // Two pixels from the left edge and halfway down lies inside the line. Callers then press Home
  // or End, so the exact place of the caret doesn't matter.
  await page.mouse.click(x + 2, y + height / 2);
}

async function searchFor(text: string): Promise<void> {
  await button('搜索').click();
  // The search field is accepted under either role, textbox or searchbox.
  await page.getByRole('dialog').getByRole('textbox').or(page.getByRole('dialog').getByRole('searchbox')).fill(text);
}

/** One day of one user. Each step needs the ones before it. */
describe.runIf(canShowWindows)('a working day', () => {
  // Where Vitest runs its after hooks last to first, this one comes after those that
  // `setUpJourney` registers, so the screen outlasts the app that draws on it.
  afterAll(() => screen.dispose());
  setUpJourney({
    async prepare() {
      // Has to come first, as the returned environment names the display of the started screen.
      await screen.start();
      const workbook = join(computer.dir, '四季度明细.xlsx');
      await writeFile(workbook, SALES);
      await fakeProgram('zenity', `echo '${workbook}'`);
      // The empty WAYLAND_DISPLAY keeps programs from connecting to a Wayland session of the
      // machine instead of this X11 screen.
      return { ZARN_HEADLESS: '0', DISPLAY: screen.display, WAYLAND_DISPLAY: '', XDG_SESSION_TYPE: 'x11' };
    },
  });

  test('a skill is installed and a connector connected', async () => {
    await openPage('技能');
    await button('安装 表格分析').last().click();
    await skillCard('表格分析').getByRole('button', { name: '试一试' }).waitFor();
    await link('连接器').click();
    await connectorCard('字数统计').getByRole('button', { name: '连接' }).click();
    await connectorCard('字数统计').getByText('已连接').waitFor();
  });

  test('the agent makes a report from an attached workbook', async () => {
    await button('新建任务').click();
    await page.getByTestId('composer-add').click();
    await page.getByRole('menuitem', { name: '添加文件' }).click();
    // The question must not be sent before the workbook is attached, or there would be nothing to
    // report on.
    await page.getByTestId('composer-input').getByText('四季度明细.xlsx').waitFor();
    await ask(page, QUESTION);
    // To write the report. The attached workbook is read without a question.
    await page.getByTestId('approval-card').getByText(REPORT).waitFor();
    await approve(page);
    await finished();
    await fileCard(REPORT).click();
    await page.getByTestId('workspace-dock').getByText('销售额合计 3405，最高的是华东。').waitFor();
  });

  test('the user edits the report and has the agent rewrite a passage', async () => {
    await page.getByRole('button', { name: '设置', exact: true }).click();
    await button('工作区插件').click();
    // `checked: false` matches the switch only while it is off, so the click can't turn the editor
    // off by mistake.
    await page.getByRole('switch', { name: '文档编辑器', checked: false }).click();
    await restartApp();
    await link(TASK).click();
    await fileCard(REPORT).click();
    // Waits until the text is laid out, since the clicks below go to measured points.
    await inDocument('以下是全部数据。').waitFor();
    await clickInDocument('四季度明细报告');
    await page.keyboard.press('End');
    await page.keyboard.type('2026');
    await inDocument('四季度明细报告2026').waitFor();

    await clickInDocument('以下是全部数据。');
    await page.keyboard.press('Home');
    // Selects the five characters 以下是全部 and leaves 数据。 outside. With 下面是各地区的 in their place, the
    // sentence becomes 下面是各地区的数据。, which is awaited below.
    for (let count = 0; count < 5; count++) await page.keyboard.press('Shift+ArrowRight');
    await wordPane(page).getByRole('button', { name: '评论' }).click();
    await page.getByRole('textbox', { name: '修改意见' }).fill('写得具体一些');
    await page.keyboard.press('Enter');
    // `insertText` goes to whatever has the focus, so the composer must have taken it from the
    // comment field first.
    await page.locator('[data-testid="composer-input"]:focus').waitFor();
    await page.keyboard.insertText('改写成「下面是各地区的」');
    await page.keyboard.press('Enter');
    await approve(page);
    await inDocument('下面是各地区的数据。').waitFor();
    await finished();
    await wordPane(page).getByRole('button', { name: '保存' }).click();
    await wordPane(page).getByTestId('editor-save-state').getByText('已保存').waitFor();
  });

  test('the report goes to the drive, and the task gets a schedule', async () => {
    await fileCard(REPORT).click({ button: 'right' });
    await page.getByRole('menuitem', { name: '上传到云空间' }).click();
    await shown(`已上传「${REPORT}」到云空间`);
    expect(storedDrive().find(`PelvoDevu/${REPORT}`)).toBeDefined();
    await openTasksPage();
    await startNewTask('每日报告', QUESTION);
    await save();
    await card('每日报告').waitFor();
  });

  test('the task goes on from the phone', async () => {
    await waitForChannel();
    const phone = await openPhone();
    await phoneButton(phone, TASK).click();
    await askOnPhone(phone, '运行 `echo 手机`');
    await phoneButton(phone, '本次允许').click();
    await phoneSays(phone, '命令已完成');
    // The same conversation is opened on the computer, where the answer to the phone's request
    // must appear too.
    await link(TASK).click();
    await page.getByTestId('chat-answer').last().filter({ hasText: '命令已完成' }).waitFor();
    await askOnPhone(phone, '运行 `echo 稍后`');
    // Left unanswered, so this task keeps waiting. It is one of the two that still wait while the
    // web form is filled in.
    await phoneButton(phone, '本次允许').waitFor();
  });

  test('the cloud agent delivers a file', async () => {
    await startCloudTask(page, '调研行业');
    await finished();
    await fileCard('调研报告.md').click();
    await page.getByTestId('workspace-dock').getByText('行业近三年平均增长 12%').waitFor();
  });

  test('the agent fills in a web form while two other tasks wait for the user', async () => {
    await startTask(page, '运行 `echo 等待`');
    // The second waiting task. Its approval card has to be there before the next task starts, or
    // it might not be waiting yet.
    await page.getByTestId('approval-card').waitFor();
    await startTask(page, `网页报名 ${computer.development.cloud.web}form`);
    // Remembered for the conversation, so the one approval has to do for the whole form.
    await approve(page, '会话内记住');
    await page.getByText('网页显示：报名成功：林晓，上海，已同意').waitFor({ timeout: 60_000 });
  });

  test('the search finds the task again', async () => {
    // These words come from the report's result and not from `TASK`, so a search by title alone
    // would miss the task.
    await searchFor('最高的是华东');
    await page.getByRole('dialog').getByText(TASK).first().click();
    await page.getByRole('heading', { name: TASK }).waitFor();
    await fileCard(REPORT).waitFor();
  });

  test('the next user finds nothing of all this', async () => {
    await switchUser('other');
    await searchFor('报告');
    await shown('没有找到相关的聊天记录');
    await page.keyboard.press('Escape');
    await openMyFiles();
    await shown('这个文件夹是空的');
    await openTasksPage();
    await shown('还没有定时任务');
    await openPage('技能');
    // The skill offers 安装 again and the connector is 未连接, so what the first user set up doesn't
    // carry over to this one.
    await skillCard('表格分析').getByRole('button', { name: '安装' }).waitFor();
    await link('连接器').click();
    await connectorCard('字数统计').getByText('未连接').waitFor();
    // `count()` doesn't wait, so it comes last, after steps that have waited for this user's
    // pages.
    expect(await page.getByRole('navigation', { name: '任务' }).getByRole('link').count()).toBe(0);
  });

  test('the first user finds everything again', async () => {
    await switchUser('first');
    // The switch must have hidden the first user's task and file, not deleted them.
    await link(TASK).click();
    await fileCard(REPORT).waitFor();
  });
});
