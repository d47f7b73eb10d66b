/*
 * Checks that the limits a user saves bind the whole app and not only the agent's shell: copying
 * to the drive, opening a web page and loading a picture in an answer. A small local server
 * records each path requested, so a request that gets past a limit shows up in `visited`.
 */
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { EMPTY_FS, EMPTY_NETWORK, type SandboxSecurityConfig } from '#shared/agent/sandbox';
import type { ZarnApi } from '#shared/bridge/contract';
import { storedDrive } from '../support/drive.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { ask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney();

/**
 * Starts a new task for each question, with automatic approval so that no card holds it up. The
 * cost line serves as the sign that the round has ended.
 */
async function answerTo(question: string): Promise<string> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '自动批准' }).click();
  await ask(page, question);
  await page.getByTestId('chat-round-cost').waitFor({ timeout: 60_000 });
  return page.getByTestId('chat-answer').last().innerText();
}

/**
 * Sections not given fall back to empty ones, so each call replaces the limits of the one before.
 * The second call below therefore lifts the ban on reading the folder.
 */
async function limit(rules: Partial<SandboxSecurityConfig>): Promise<void> {
  const config = { enabled: true, filesystem: EMPTY_FS, network: EMPTY_NETWORK, ...rules };
  const save = (each: SandboxSecurityConfig) => zarn.rezuvevoviz.setSandboxSecurityConfig(each);
  expect(await page.evaluate(save, config)).toEqual({ ok: true });
}

test("the user's limits hold for the browser, the drive and pictures, from the moment they are saved", async () => {
  const visited: string[] = [];
  const site = createServer(({ url }, response) => {
    visited.push(url!);
    response.end();
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void site.close());
  const host = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const closed = join(computer.dir, 'closed');
  await mkdir(closed);
  await writeFile(join(closed, '工资.txt'), '88888');
  // Shows that pictures do load without limits; otherwise the missing request at the end would
  // prove nothing.
  await answerTo(`原样回答：![图](${host}/before)`);
  await expect.poll(() => visited).toEqual(['/before']);

  await limit({ filesystem: { ...EMPTY_FS, denyRead: [closed] } });
  expect(await answerTo(`把 \`${join(closed, '工资.txt')}\` 存到云空间`)).toContain('禁止助手读取');
  expect(storedDrive().find('PelvoDevu/工资.txt')).toBeUndefined();

  await limit({ network: { ...EMPTY_NETWORK, disableAll: true } });
  expect(await answerTo(`网页报名 ${host}/form`)).toContain('断开网络');
  await answerTo(`原样回答：![图](${host}/leak)`);
  // With the network cut off, the picture is shown as a link. Waiting for it makes sure the answer
  // has been drawn before the visits are compared.
  await page.getByTestId('chat-answer').getByRole('link', { name: '图' }).waitFor();
  // Still only the first picture: neither the form nor the second picture reached the server.
  expect(visited).toEqual(['/before']);
});
