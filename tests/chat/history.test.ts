/*
 * Takes one task through a failed tool, an approved file write and a model error, restarts the app
 * and expects the same text to be shown again. In between, it saves an API key in the settings and
 * looks for that key and for cloud tokens in the command lines and environments of the running
 * processes, then in the files left on disk. The order matters: processes can only be inspected
 * before the window closes, and the comparison needs a snapshot from before the settings were
 * opened. The whole journey runs once for each dialect, with that dialect's environment.
 */
import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { DIALECTS } from '../support/dialects.ts';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

const API_KEY = 'sk-journey-7f3a91c2d4';
/** Prefix of every token and credential issued by the development cloud. */
const TICKET = 'eyJhbGciOi';

/**
 * Walks the folder at any depth and returns the paths of files that contain at least one of the
 * secrets. A file that cannot be read counts as empty, so one that disappears between listing and
 * reading does not fail the scan.
 */
async function filesWith(folder: string, secrets: string[]): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const found = await Promise.all(
    entries
      .filter((entry) => entry.isFile())
      .map(async (entry) => {
        const path = join(entry.parentPath, entry.name);
        // With latin1 each byte becomes one character, so an ASCII secret is also found inside
        // binary files.
        const text = await readFile(path, 'latin1').catch(() => '');
        return secrets.some((secret) => text.includes(secret)) ? [path] : [];
      }),
  );
  return found.flat();
}

/** Includes the parts that are off screen, which the browser otherwise skips. */
function renderedText(testId: string): Promise<string> {
  return page.getByTestId(testId).evaluate((root: HTMLElement) => {
    for (const element of root.querySelectorAll<HTMLElement>('*')) element.style.contentVisibility = 'visible';
    return root.innerText;
  });
}

describe.each(DIALECTS)('agent dialect: $dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });

  test.runIf(process.platform === 'linux')(
    'history survives a restart, quitting ends all processes, and no secret is exposed',
    async () => {
      await startTask(page, '失败工具 看看');
      await headline(page).filter({ hasText: '已完成' }).waitFor();
      await ask(page, '写文件：留档.md');
      await approve(page);
      await page.getByTestId('file-card').waitFor();
      await headline(page).filter({ hasText: '已完成' }).waitFor();
      await ask(page, '模型错误 400');
      await headline(page).filter({ hasText: '失败' }).waitFor();
      // Strip times and durations, since the agent timestamps a question slightly later than the window does, and the
      // toggle for an error's details, which only a live run has.
      const shown = async () =>
        (await renderedText('chat-list')).replace(/(?:[今昨]天 )?\d\d:\d\d:\d\d|\d+ 秒|\n详情$/g, '');
      // Clicks only the headlines that say they are closed, since a click on an open one would
      // fold it again. It runs before both snapshots, so that both include the steps.
      const openSteps = async () => {
        for (const line of await page.getByTestId('chat-headline').all()) {
          if ((await line.getAttribute('aria-expanded')) === 'false') await line.click();
        }
      };
      await openSteps();
      // Parts such as "今天 09:15:02" and "12 秒" are already cut from this text, so a later run can
      // equal it.
      const before = await shown();

      await page.getByRole('button', { name: '设置', exact: true }).click();
      await page.getByRole('button', { name: '模型服务' }).click();
      await page.getByText('自定义', { exact: true }).click();
      await page.getByLabel('接口地址').fill('https://model.example/v1');
      await page.getByLabel('密钥').fill(API_KEY);
      await page.getByLabel('默认模型').fill('example-model');
      await page.getByRole('button', { name: '保存' }).click();
      await page.getByText('已保存').waitFor();

      const running = processesOf(computer.dir);
      // With an empty list the loop below would check nothing and still pass.
      expect(running.length).toBeGreaterThan(3);
      for (const { command, environment } of running) {
        for (const secret of [API_KEY, TICKET]) expect(`${command} ${environment}`).not.toContain(secret);
      }
      await computer.closeWindow(page);
      expect(processesOf(computer.dir)).toEqual([]);
      // Scanned after the processes have ended, so nothing is still being written.
      expect(await filesWith(join(computer.dataDir, 'pelvoDevuDebug'), [API_KEY, TICKET])).toEqual([]);

      await startApp();
      await page.getByText('失败工具 看看').first().click();
      // The list comes from the disk, but the messages only once the agent has started.
      await headline(page).filter({ hasText: '失败' }).waitFor({ timeout: 60_000 });
      await openSteps();
      expect(await shown()).toBe(before);
    },
  );
});
