import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { VENDOR_KEY } from '../../dev/vendor-tools/tool-files.ts';
import { computer, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { approve, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney({
  async prepare() {
    await fakeProgram('xdg-open', `echo "$1" > "${computer.dir}/opened"`);
    await fakeProgram('xclip', `cat > "${computer.dir}/clipboard"`);
    return { npm_config_noproxy: '127.0.0.1,localhost' };
  },
});

const read = (name: string) => readFile(join(computer.dir, name), 'utf8').catch(() => '');
const skillIds = async () => (await page.evaluate(() => zarn.skills.list())).map(({ id }) => id);

async function connect(name: string) {
  await page.getByPlaceholder('搜索连接器').fill(name);
  const card = page.getByTestId('connector-card').filter({ hasText: name });
  await card.getByRole('button', { name: '连接', exact: true }).click();
  return card;
}

test('built-in connectors are connected in the market, called by the agent and unbound', async () => {
  await page.evaluate(() => (location.hash = '#/connectors'));
  const github = await connect('GitHub');
  await expect.poll(() => read('clipboard'), { timeout: 30_000 }).toBe('ABCD-1234');
  await expect.poll(() => read('opened'), { timeout: 30_000 }).toContain('tool=github');
  await fetch((await read('opened')).trim(), { method: 'POST', body: new URLSearchParams({ choice: 'allow' }) });
  await github.getByText('已连接').waitFor();

  const registry = await connect('企查查');
  await page.getByLabel('API Key').fill(VENDOR_KEY);
  await page.keyboard.press('Enter');
  await registry.getByText('已连接 · 林晓').waitFor({ timeout: 60_000 });
  expect(await skillIds()).toEqual(expect.arrayContaining(['github-cli', 'qcc-cli']));

  await startTask(page, '运行 `qcc-cli hello`');
  await approve(page);
  await page.getByText(/命令已完成.*你好，林晓/).waitFor();

  expect(await page.evaluate(() => zarn.connectors.unbind('qcc'))).toMatchObject({ bound: false });
  expect(await skillIds()).not.toContain('qcc-cli');
});
