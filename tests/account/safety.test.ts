import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { holdFile } from '#core/base/testing';
import type { ZarnApi } from '#shared/bridge/contract';
import { REJECTED_WORD, SAFETY_PATH } from '../../dev/cloud/safety.ts';
import { writeTestVideo } from '../../src/core/account/testing/video.ts';
import { computer, control, page, restartApp, setUpJourney, startApp } from '../support/journey.ts';
import { ask, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney();

const REMINDER = '这段回答不适合展示，我们换个话题吧';

async function expectWithheld(): Promise<void> {
  await page.getByTestId('chat-error').filter({ hasText: REMINDER }).waitFor();
  await headline(page).filter({ hasText: '已拦截' }).waitFor();
  const shown = await page.getByTestId('chat-page').textContent();
  expect(shown).not.toContain('先说些无关的话');
  expect(shown).not.toContain(REJECTED_WORD);
}

test('a rejected question is not sent and stays editable', async () => {
  // An earlier dialog, to which the focus must not return.
  await page.getByRole('button', { name: '设置' }).click();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '新建任务' }).click();
  await ask(page, `讲讲${REJECTED_WORD}`);
  // Someone who already types the next sentence would close the notice unread.
  await page.keyboard.type('and then ', { delay: 50 });
  await page.getByText('这个问题我不能回答').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
  await page.getByText(`讲讲${REJECTED_WORD}`).waitFor();
  expect(await page.getByTestId('chat-user').count()).toBe(0);
});

test('a rejected answer is stopped and hidden, and the conversation continues', async () => {
  await page.getByRole('textbox', { name: '任务描述' }).clear();
  await startTask(page, '越界');
  await page.getByText('先说些无关的话').waitFor();
  await expectWithheld();
  await ask(page, '季度总结怎么写');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('a rejected answer stays hidden after a restart, even without local storage', async () => {
  await startTask(page, '越界');
  await expectWithheld();
  await page.evaluate(() => localStorage.removeItem('zarn.turn-outcomes'));
  await restartApp();
  await page.getByText('越界').first().click();
  await expectWithheld();
});

test('an answer that is shown because the rejections could not be read is hidden once they can', async () => {
  await page.evaluate(() => localStorage.removeItem('zarn.turn-outcomes'));
  await computer.closeWindow(page);
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const release = holdFile(join(users, (await readdir(users))[0]!, 'risk-rejects.json'));
  await startApp();
  await page.getByText('越界').first().click();
  await page.getByText('先说些无关的话').waitFor();
  release();
  await expectWithheld();
});

test('files are moderated before sending, and local videos in segments', async () => {
  const decide = (name: string, localPath?: string) =>
    page.evaluate((file) => zarn.files.riskCheck(file), { name, localPath, url: 'https://files.example/1' });
  expect(await decide('季度总结.pdf')).toEqual({ ok: true, decision: 'accept' });
  expect(await decide(`${REJECTED_WORD}.pdf`)).toEqual({ ok: true, decision: 'reject' });

  const folder = join(computer.dir, '视频');
  await mkdir(folder);
  await page.evaluate((path) => zarn.workspaces.create('视频', path), folder);
  const video = await writeTestVideo(join(folder, 'clip.mp4'), 11);
  expect(await decide('会议.mp4', video)).toEqual({ ok: true, decision: 'accept' });
  expect(await decide(`${REJECTED_WORD}.mp4`, video)).toEqual({ ok: true, decision: 'reject' });
  expect(await computer.log()).toContain('video name=会议.mp4 分段送审：11.0s → 3 段');
});

test('the safety policy blocks a dangerous command', async () => {
  await startTask(page, '清空磁盘');
  await page.getByTestId('chat-answer').filter({ hasText: '安全策略不允许此操作：命令会破坏数据' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(await page.getByTestId('approval-card').count()).toBe(0);
});

test('an unresponsive safety service times out and allows the turn', async () => {
  control.delays[SAFETY_PATH] = 60_000;
  const startedAt = Date.now();
  await startTask(page, '季度总结怎么写');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(Date.now() - startedAt).toBeLessThan(20_000);
});
