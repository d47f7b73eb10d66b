import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney();

const events = () =>
  control.analyticsReports.map(({ cd = '{}', en, ...fields }) => ({ en, ...fields, ...(JSON.parse(cd) as object) }));
const expectEvent = (fields: object) => expect.poll(events).toContainEqual(expect.objectContaining(fields));

async function switchAnalytics(isOn: boolean): Promise<void> {
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: '本机' }).click();
  await page.getByRole('switch', { name: '使用情况统计' }).click();
  await expect.poll(() => page.evaluate(() => zarn.app.getTelemetryEnabled())).toBe(isOn);
  await page.getByRole('button', { name: '关闭', exact: true }).click();
}

async function finishTask(text: string): Promise<void> {
  await startTask(page, text);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
}

async function clickAdd(): Promise<void> {
  await page.getByTestId('composer-add').click();
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Escape');
}

test('page views, clicks and turns are reported once each', async () => {
  const violations: string[] = [];
  page.on(
    'console',
    (message) => message.text().includes('Content Security Policy') && violations.push(message.text()),
  );
  await finishTask('你好');
  await clickAdd();
  await expectEvent({ en: 'page_enter', title: '对话', url: 'app://pelvodevu', idsite: 'pelvodevu-dev' });
  await expectEvent({ en: 'page_quit', dwellMs: expect.any(Number), rf: expect.stringMatching(/./) });
  await expectEvent({ en: 'exe_time', taskStatus: 'success', taskType: 'chat' });
  await expectEvent({ en: 'click', aid: 'add_click', text: '添加+' });
  expect(events().filter(({ en }) => en === 'exe_time')).toHaveLength(1);
  expect(violations).toEqual([]);
});

test('nothing is reported while the switch is off, also after a restart', async () => {
  await switchAnalytics(false);
  control.analyticsReports.length = 0;
  await finishTask('不要统计');
  await page.evaluate(() => zarn.tracking.report('en=direct'));
  await restartApp();
  await finishTask('还是不要统计');
  expect(await page.evaluate(() => '_orvashsdk' in window)).toBe(false);
  expect(events()).toEqual([]);

  await switchAnalytics(true);
  await page.waitForFunction(() => '_orvashsdk' in window);
  await clickAdd();
  await expectEvent({ aid: 'add_click' });
  expect(events()).toHaveLength(1);
});

test('a script that differs from the expected one is not run', async () => {
  const file = join(computer.dir, 'installation/resources/services.json');
  await writeFile(file, (await readFile(file, 'utf8')).replaceAll(/("scriptSha256": ")\w+/g, '$1other'));
  await restartApp();
  await expect.poll(() => computer.log()).toContain('校验值不符');
  expect(await page.evaluate(() => '_orvashsdk' in window)).toBe(false);
});
