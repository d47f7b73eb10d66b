import { expect, test } from 'vitest';
import { audit, auditPopup } from '../support/audit.ts';
import { control, page, setUpJourney } from '../support/journey.ts';
import { approve, headline, signIn, startTask } from '../support/person.ts';

setUpJourney({ app: 'signed-out' });

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const menuItem = (name: string) => page.getByRole('menuitem', { name });
const dialog = (name: string | RegExp) => page.getByRole('dialog', { name });
const panel = () => page.getByTestId('chat-task-panel');
const completed = () => headline(page).filter({ hasText: '已完成' }).waitFor();

test('login and home', async () => {
  control.isMember = false;
  control.packages = [{ privilegeStatus: 'Active', total: 1000, remaining: 250, startTime: '20290102' }];
  await button('登录 Quendra 账号').waitFor();
  await audit('login');
  await signIn(page);
  await page.getByTestId('home-page').waitFor();
  await page.getByTestId('health-banner').waitFor({ state: 'hidden' });
  await audit('home');
  for (const name of ['add', 'permission', 'model', 'workspace']) {
    await page.getByTestId(`composer-${name}`).click();
    await auditPopup(`${name} menu`);
  }
  await page.getByRole('textbox', { name: '任务描述' }).click({ button: 'right' });
  await auditPopup('edit menu');
});

test('an answer with thinking, Markdown and code, and the dialogs that it opens', async () => {
  await startTask(page, '季度总结怎么写');
  await completed();
  await page.getByTestId('chat-answer').getByRole('table').waitFor();
  await audit('answer');
  // The last paragraph is in view. Scrolling to any other one could close the menu again.
  await page.getByTestId('chat-answer').locator('p').last().click({ button: 'right' });
  await auditPopup('copy menu');
  await button('举报').click();
  await dialog('举报').locator('canvas').waitFor();
  await dialog('举报').getByRole('status').waitFor({ state: 'detached' });
  await audit('complaint');
  await dialog('举报').getByRole('button', { name: '关闭' }).click();
  await button('没有帮助').click();
  await auditPopup('feedback on an answer', dialog('意见反馈'));
  await page.getByRole('button', { name: '深度思考' }).click();
  await page.getByTestId('chat-thinking').locator('[tabindex]').waitFor();
  await audit('thinking');
});

test('tool rows, sub-agents and the task panel', async () => {
  await startTask(page, '各种工具');
  await completed();
  await page.getByTestId('chat-list').getByTestId('chat-tool').getByRole('button').first().click();
  await button('任务面板').click();
  await page.getByTestId('chat-steps').waitFor();
  await audit('tool rows');

  await startTask(page, '子代理 1');
  await completed();
  await page.getByTestId('chat-subagent').getByRole('button').first().click();
  await button('任务面板').click();
  await page.getByTestId('chat-task-worker').first().waitFor();
  await audit('sub-agents');
  await page.getByTestId('chat-task-worker').first().click();
  await panel().getByTestId('chat-subagent-view').waitFor();
  await audit('view of a sub-agent');

  await startTask(page, '待办');
  await completed();
  await button('任务面板').click();
  await panel().getByTestId('chat-todos').waitFor();
  await audit('to-do list');
});

test('diagrams', async () => {
  await startTask(page, '各种图');
  await completed();
  await page.getByTestId('chat-diagram').nth(3).waitFor();
  await audit('diagrams');
  await button('查看源码').first().click();
  await page.getByRole('group', { name: '代码预览' }).waitFor();
  await audit('source of a diagram');
});

test('the question card, warnings and failures', async () => {
  await startTask(page, '提问');
  const card = page.getByTestId('ask-user-card');
  await card.waitFor();
  await audit('single choice');
  await card.getByText('表格', { exact: true }).click();
  await card.getByText('数据', { exact: true }).click();
  await audit('multiple choice');

  await startTask(page, '失败工具');
  await completed();
  await audit('failed tool');

  await startTask(page, '警告 1');
  await completed();
  await page.getByTestId('chat-warning').waitFor();
  await audit('warning');

  await startTask(page, '模型错误 400');
  await page.getByTestId('chat-error').waitFor();
  await audit('failed turn');
});

test('the approval card, mentions and the dock', async () => {
  await startTask(page, '写文件：汇总.md');
  await page.getByTestId('approval-card').waitFor();
  await audit('approval');
  await approve(page);
  await completed();

  for (const [key, name] of Object.entries({ '@': '引用工作空间文件', '/': '选择技能' })) {
    await page.getByRole('textbox', { name: '任务描述' }).clear();
    await page.keyboard.type(key);
    await auditPopup(`"${key}" menu`, dialog(name));
  }

  const pane = page.getByTestId('workspace-dock').locator('[role="tabpanel"]:not([inert])');
  await page.getByTestId('file-card').click();
  await pane.getByRole('heading', { name: '工作总结' }).waitFor();
  await audit('dock with a file');
  await button('新建标签页').click();
  await pane.getByRole('button', { name: '汇总.md' }).waitFor();
  await audit('new tab');
  await pane.getByRole('button', { name: '工作空间文件' }).click();
  await pane.getByRole('button', { name: '工作空间文件' }).waitFor({ state: 'hidden' });
  await pane.getByRole('button', { name: '汇总.md' }).waitFor();
  await audit('file tree');
});

test('search and the sidebar', async () => {
  await button('新建任务').click();
  await button('搜索').click();
  await dialog('搜索').getByRole('textbox').fill('季度');
  await page.getByTestId('search-hit').first().waitFor();
  await auditPopup('search', dialog('搜索'));

  await button(/^账号：/).click();
  await auditPopup('account menu');
  const task = page.getByRole('navigation', { name: '任务' }).getByRole('link').first();
  await task.click({ button: 'right' });
  await auditPopup('task menu');
  await task.click({ button: 'right' });
  await menuItem('重命名').click();
  await auditPopup('renaming', page.getByRole('dialog'));
  await button('工作空间菜单').first().click();
  await menuItem('批量管理').waitFor();
  await audit('workspace menu in the sidebar');
  await menuItem('批量管理').click();
  const bar = page.getByRole('group', { name: '批量操作' });
  await bar.getByRole('button', { name: '全选' }).click();
  await audit('batch mode');
  await bar.getByRole('button', { name: '删除' }).click();
  await auditPopup('deleting', page.getByRole('dialog'));
});

test('every settings section, feedback and membership', async () => {
  await button('设置').click();
  const sections = dialog('设置').getByRole('navigation').getByRole('button');
  await button('关于').waitFor();
  expect(await sections.count()).toBeGreaterThan(1);
  for (const section of await sections.all()) {
    await section.click();
    await audit(`settings: ${await section.innerText()}`);
  }
  await button('模型服务').click();
  await page.getByText('自定义', { exact: true }).click();
  await page.getByLabel('接口地址').fill('https://model.example/v1');
  await audit('custom model');
  await button('账号').click();
  await dialog('设置').getByText('已使用').first().waitFor();
  await audit('loaded account');
  await button('查看全部').click();
  await dialog('点数明细').getByText('季度总结怎么写').first().waitFor();
  await auditPopup('points', dialog('点数明细'));
  await button('关于').click();
  await button('填写反馈').click();
  await auditPopup('feedback', dialog('意见反馈'));
  await dialog('设置').getByRole('button', { name: '关闭', exact: true }).click();
  await audit('unsaved input');
  await button('放弃').click();
  await button(/^账号：/).click();
  await menuItem('会员与点数').click();
  await page.getByTestId('membership').getByRole('button', { name: '购买' }).first().waitFor();
  await audit('membership');
});
