import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildPack } from '../../dev/cloud/gallery/packs.ts';
import { audit, auditPopup } from '../support/audit.ts';
import { computer, control, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, signIn, startTask } from '../support/person.ts';

const pathOf = (name: string) => join(computer.dir, name);
const skillFile = (name: string) => `---\nname: ${name}\ndescription: 自己写的技能\n---\n照着做。\n`;
const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialog = (name: string | RegExp) => page.getByRole('dialog', { name });
const cards = (list: string) => page.getByRole('list', { name: list, exact: true }).getByTestId('skill-card');
const marketCard = (name: string) => cards('技能').filter({ has: button(name) });
const ownCard = (name: string) => cards('已安装的技能').filter({ has: button(name) });
const openMarket = () => page.getByRole('navigation', { name: '页面' }).getByRole('link', { name: '技能' }).click();

async function openInstalled(): Promise<void> {
  await openMarket();
  await button('已安装').click();
}

setUpJourney({
  async prepare() {
    control.gallery.fault = 'down';
    await mkdir(pathOf('from-folder'));
    await writeFile(pathOf('from-folder/SKILL.md'), skillFile('from-folder'));
    await writeFile(pathOf('from-folder/requirements.txt'), 'pandas>=2\n');
    await writeFile(
      pathOf('skill.zip'),
      buildPack({ 'from-zip/SKILL.md': skillFile('from-zip'), 'from-zip/package.json': '{}' }),
    );
    await fakeProgram(
      'zenity',
      `case "$*" in *--directory*) echo '${pathOf('from-folder')}';; *) echo '${pathOf('skill.zip')}';; esac`,
    );
  },
});

test('without the gallery the home page has built-in actions, and the catalogs offer a retry', async () => {
  await page.getByRole('group', { name: '快捷指令' }).getByRole('button', { name: '写文稿' }).waitFor();
  await page.getByRole('link', { name: '专家' }).click();
  await page.getByRole('alert').filter({ hasText: '专家列表加载失败' }).waitFor();
  await openMarket();
  await page.getByRole('alert').filter({ hasText: '技能市场加载失败' }).waitFor();
  expect(await page.getByTestId('skill-card').count()).toBe(0);
  await audit('unreachable market');

  delete control.gallery.fault;
  await button('重试').click();
  await marketCard('会议纪要').waitFor();
  await audit('market');
  await button('新建任务').click();
  await page.getByRole('group', { name: '快捷指令' }).getByRole('button', { name: '文档处理' }).waitFor();
  await openMarket();
});

test('a failed refresh keeps the last page, and a search finds what lies beyond the first slice', async () => {
  control.gallery.fault = 'not-found';
  await page.reload();
  await page.getByRole('alert').filter({ hasText: '显示的内容可能不完整或已过时' }).waitFor();
  await marketCard('会议纪要').waitFor();

  delete control.gallery.fault;
  control.gallery.extraSkills = 300;
  await button('重试').click();
  await page.getByRole('searchbox', { name: '搜索技能' }).fill('sample-294');
  await marketCard('会议纪要 294').getByTitle('该技能暂未提供安装包').waitFor();
  expect(await cards('技能').count()).toBe(1);
  control.gallery.extraSkills = 0;
  await button('已安装').click();
  await button('返回技能市场').click();
  expect(await page.getByRole('searchbox').inputValue()).toBe('');
});

test('a skill is found, installed, used by the agent, switched off and removed', async () => {
  await page.getByTestId('health-banner').waitFor({ state: 'hidden' });
  await page.getByRole('tab', { name: '办公' }).click();
  await marketCard('表格分析').waitFor({ state: 'detached' });
  await marketCard('会议纪要').getByRole('button', { name: '会议纪要', exact: true }).click();
  const example = dialog('会议纪要').getByRole('button', { name: '从这段对话里找出所有决定' });
  await example.click();
  await page.getByText('你还未安装该技能，请先完成安装').waitFor();
  await audit('skill detail');
  await button('安装').click();
  await dialog('会议纪要').getByText('已安装').waitFor();
  await button('卸载').click();
  await auditPopup('uninstall', dialog('卸载技能'));
  await example.click();

  const input = page.getByRole('textbox', { name: '任务描述' });
  await expect.poll(() => input.textContent()).toBe('会议纪要从这段对话里找出所有决定');
  await input.press('Enter');
  await page.getByTestId('chat-answer').filter({ hasText: '先写结论，每条一句话' }).waitFor();

  await startTask(page, '写文件：纪要.md');
  await page.getByTestId('approval-card').waitFor();
  await input.press('/');
  await page.getByRole('option', { name: '会议纪要' }).click();
  await ask(page, '整理笔记');
  await page.getByText('整理笔记 · 技能：会议纪要').waitFor();
  await page.getByTestId('composer-queue').getByRole('button', { name: '删除' }).click();
  await dialog('删除排队的消息？').getByRole('button', { name: '删除' }).click();
  await approve(page);

  await openInstalled();
  await page.getByRole('switch', { name: '关闭 会议纪要 自动触发' }).click();
  await page.getByText('「会议纪要」已关闭自动触发').waitFor();
  await page.reload();
  await page.getByRole('switch', { name: '开启 会议纪要 自动触发' }).waitFor();
  await audit('installed skills');
  await startTask(page, '用技能 meeting-minutes');
  await page.getByTestId('chat-answer').filter({ hasText: '没有可用的技能「meeting-minutes」' }).waitFor();

  await openInstalled();
  await button('会议纪要 的更多操作').click();
  await page.getByRole('menuitem', { name: '卸载' }).click();
  await button('确认卸载').click();
  await ownCard('会议纪要').waitFor({ state: 'detached' });
  await openMarket();
  await marketCard('会议纪要').getByRole('button', { name: '安装 会议纪要' }).waitFor();
});

test('a refused pack shows why on its card, and the next click retries, also while the user goes on', async () => {
  control.gallery.packFaults['official-polish'] = 'changed';
  const install = marketCard('公文润色').getByRole('button', { name: '安装 公文润色' });
  await install.click();
  await marketCard('公文润色').getByRole('alert').filter({ hasText: '签名校验失败' }).waitFor();
  control.gallery.packFaults = {};
  control.delays['/packs/official-polish-1.zip'] = 1000;
  await install.click();
  await button('已安装').click();
  await ownCard('公文润色').waitFor();
  await openMarket();
  await marketCard('公文润色').getByRole('button', { name: '试一试 公文润色' }).waitFor();
});

test('a skill that controls the computer is installed only with consent', async () => {
  const install = marketCard('电脑操作').getByRole('button', { name: '安装 电脑操作' });
  await install.click();
  expect(
    await dialog(/电脑操作/)
      .getByRole('listitem')
      .count(),
  ).toBe(5);
  expect(await button('同意并安装').isDisabled()).toBe(true);
  await auditPopup('consent', dialog(/电脑操作/));
  await install.click();
  await page.getByRole('checkbox').check();
  await button('同意并安装').click();
  await marketCard('电脑操作').getByRole('button', { name: '试一试 电脑操作' }).waitFor();
});

test('the settings switch automatic updates and check for them', async () => {
  control.gallery.versions['official-polish'] = 2;
  await page.getByRole('button', { name: '设置' }).click();
  await button('本机').click();
  await page.getByRole('switch', { name: /自动更新技能/, checked: true }).waitFor();
  control.gallery.fault = 'not-found';
  await button('立即检查').click();
  await page.getByText('技能更新检查失败').waitFor();
  delete control.gallery.fault;
  await button('立即检查').click();
  await page.getByText(/上次检查.*已更新 1/).waitFor();
  await page.getByRole('switch', { name: /自动更新技能/ }).click();
  await expect.poll(() => page.evaluate('zarn.skills.getUpdateState()')).toMatchObject({ enabled: false });
  await page.keyboard.press('Escape');
});

// The file dialog is faked with a shell script.
test.runIf(process.platform === 'linux')('skills are added from a folder and a ZIP, and removed together', async () => {
  await openInstalled();
  for (const [item, name, result] of [
    // Only built-in skills get Python packages.
    ['从文件夹安装', 'from-folder', '本地添加 · 缺少 pandas'],
    // This installation has no npm. The folder is named after the file "skill.zip".
    ['从 ZIP 安装', 'from-zip', '依赖安装失败'],
  ] as const) {
    await button('添加技能').click();
    await page.getByRole('menuitem', { name: item }).click();
    await ownCard(name).filter({ hasText: result }).waitFor();
  }
  await page.getByText('「from-zip」已安装，但依赖安装失败').waitFor();
  await audit('failed dependencies');
  await button('重试安装 from-zip 的依赖').click();
  const failures = async () => (await computer.log()).match(/ skill 依赖安装失败/g)?.length;
  await expect.poll(failures).toBe(2);
  await writeFile(pathOf('from-folder/notes.md'), '新的');
  await button('添加技能').click();
  await page.getByRole('menuitem', { name: '从文件夹安装' }).click();
  await page.getByText('「from-folder」已更新，替换了原来的同名技能，旧版可到回收站查找').waitFor();

  await button('批量管理').click();
  for (const name of ['from-folder', 'from-zip']) await page.getByRole('checkbox', { name: `选择 ${name}` }).check();
  const batch = page.getByRole('group', { name: '批量操作' });
  await batch.getByRole('button', { name: '关闭' }).click();
  await page.getByRole('switch', { name: '开启 from-zip 自动触发' }).waitFor();
  await audit('batch mode');
  await batch.getByRole('button', { name: '卸载' }).click();
  await button('确认卸载').click();
  await expect.poll(() => page.evaluate('zarn.skills.list().then(JSON.stringify)')).not.toContain('from-');
  await ownCard('公文润色').waitFor();
});

test('a skill may have any name, and is shown as it is when the user returns from another program', async () => {
  const install = async (content: string) => {
    await writeFile(pathOf('any.zip'), buildPack({ 'SKILL.md': content }));
    await page.evaluate(`zarn.skills.installLocal(${JSON.stringify(pathOf('any.zip'))})`);
  };
  await install(skillFile('__proto__'));
  await openInstalled();
  await ownCard('__proto__').filter({ hasText: '本地添加' }).waitFor();
  await install(skillFile('__proto__').replace('自己写的', '后来改过的'));
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await ownCard('__proto__').filter({ hasText: '后来改过的技能' }).waitFor();
});

test("the market never takes the user's own skill for its own, even if it has the same name", async () => {
  await writeFile(pathOf('contract-review.zip'), buildPack({ 'SKILL.md': skillFile('contract-review') }));
  await page.evaluate(`zarn.skills.installLocal(${JSON.stringify(pathOf('contract-review.zip'))})`);
  await openMarket();
  await marketCard('合同审阅').getByRole('button', { name: '安装 合同审阅' }).click();
  await marketCard('合同审阅').getByRole('button', { name: '试一试 合同审阅' }).waitFor();

  for (const [skill, instructions] of [
    ['contract-review', '照着做'],
    ['合同审阅', '依次检查主体'],
  ] as const) {
    await button('新建任务').click();
    const input = page.getByRole('textbox', { name: '任务描述' });
    await input.press('/');
    await page.getByRole('option', { name: skill }).click();
    await expect.poll(() => input.textContent()).toContain(skill);
    await input.pressSequentially('开始');
    await input.press('Enter');
    await page.getByTestId('chat-answer').filter({ hasText: instructions }).waitFor();
  }

  await openMarket();
  await marketCard('合同审阅').getByRole('button', { name: '合同审阅', exact: true }).click();
  await button('卸载').click();
  await button('确认卸载').click();
  await marketCard('合同审阅').getByRole('button', { name: '安装 合同审阅' }).waitFor();
  await page.reload();
  await button('已安装').click();
  await ownCard('contract-review-2').filter({ hasText: '本地添加' }).waitFor();
});

test("another account's consent doesn't count", async () => {
  await page.evaluate('zarn.auth.logout()');
  await signIn(page, 'other');
  await openMarket();
  await marketCard('电脑操作').getByRole('button', { name: '安装 电脑操作' }).click();
  await dialog(/电脑操作/).waitFor();
});
