import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { control, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask, taskFolder } from '../support/person.ts';

setUpJourney();

const diagrams = () => page.getByTestId('chat-diagram');

async function answer(question: string): Promise<void> {
  await startTask(page, question);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
}

async function download(button: Locator): Promise<{ name: string; text: string }> {
  const [file] = await Promise.all([page.waitForEvent('download'), button.click()]);
  return { name: file.suggestedFilename(), text: await readFile(await file.path(), 'utf8') };
}

const downloadButtons = () => page.getByTestId('chat-answer').getByRole('button', { name: '下载' });

test('each kind of diagram is drawn, and can be saved or read as code', async () => {
  await answer('各种图');
  await diagrams().nth(3).waitFor();
  expect(await diagrams().first().textContent()).toContain('撰写初稿');
  for (const image of await diagrams().locator('img').all()) {
    await expect.poll(() => image.evaluate((element: HTMLImageElement) => element.naturalWidth)).toBeGreaterThan(200);
  }
  // An unfinished diagram is never sent to the server.
  expect(new Set(control.plantUmlSources)).toEqual(new Set([expect.stringMatching(/交代任务.*@enduml$/s)]));

  const { name, text } = await download(downloadButtons().nth(2));
  expect(name).toBe('diagram.svg');
  expect(text).toMatch(
    /xmlns="http:\/\/www.w3.org\/2000\/svg".*<linearGradient id="fill".*url\(#fill\).*from="0" to="12"/s,
  );

  const flowchart = await download(downloadButtons().first());
  const parse = (xml: string) => new DOMParser().parseFromString(xml, 'image/svg+xml').documentElement.textContent;
  expect(await page.evaluate(parse, flowchart.text)).toContain('审阅定稿');
  // Other programs know no colours that have to be computed.
  expect(flowchart.text).toMatch(/<rect [^>]*fill="(?:#|rgb\()/);
  expect(flowchart.text).not.toMatch(/var\(|color\(/);

  const formula = await download(downloadButtons().last());
  expect(formula.name).toBe('formula.html');
  expect(formula.text).toMatch(/^<meta charset="utf-8"><math.*<\/math>$/s);

  const address = page.url();
  await diagrams().first().locator('a').getByText('收集资料').click();
  expect(page.url()).toBe(address);

  await page.getByRole('button', { name: '查看源码' }).first().click();
  await page.getByRole('group', { name: '代码预览' }).getByText('flowchart LR').waitFor();
});

test('a diagram or a picture is copied as a picture', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await answer('各种图');
  await diagrams().nth(3).waitFor();
  const copiedWidth = async (picture: Locator) => {
    await page.evaluate(() => navigator.clipboard.writeText(''));
    await picture.click({ button: 'right' });
    await page.getByRole('menuitem', { name: '复制', exact: true }).click();
    const read = () =>
      page.evaluate(async () => {
        const [item] = await navigator.clipboard.read();
        return item?.types.includes('image/png') ? (await createImageBitmap(await item.getType('image/png'))).width : 0;
      });
    await expect.poll(read).toBeGreaterThan(200);
  };
  await copiedWidth(diagrams().first().locator('svg').first());
  await copiedWidth(diagrams().locator('img').first());
});

test('a broken diagram stays code, and its download is not markup', async () => {
  await answer('坏图');
  await page.getByText('无法绘制，以下是源码').nth(3).waitFor();
  expect(await diagrams().count()).toBe(0);
  expect(await download(downloadButtons().first())).toMatchObject({ name: 'diagram.txt' });
  expect((await download(downloadButtons().last())).text).not.toContain('<b>');
});

test('hostile diagrams lose their active parts, from the agent and from the PlantUML server', async () => {
  await answer('恶意图');
  await diagrams().nth(2).waitFor();
  for (const button of await downloadButtons().all()) {
    const { text } = await download(button);
    expect(text).toContain('无害的部分');
    expect(text).not.toMatch(/hostile|(?<!de)script|foreignObject|attributeName/);
  }
  expect(await page.evaluate('window.__hostile')).toBeUndefined();
});

test("a picture in the task's folder is shown in the answer, even if it is written later", async () => {
  await startTask(page, '画图表');
  await page.getByText('无法预览').waitFor();
  await approve(page);
  const picture = page.getByRole('img', { name: '销量图' });
  const widths = () => picture.evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth));
  await expect.poll(widths).toEqual([320]);

  // An earlier drawing stays until the new one is stored.
  const old = '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100"/>';
  await writeFile(join(await taskFolder(page), '销量 图.svg'), old);
  await ask(page, '画图表');
  await expect.poll(widths).toContain(100);
  await approve(page);
  await expect.poll(widths).toEqual([320, 320]);
});

test('a picture from the web is only a link while the agent has to ask before it uses the network', async () => {
  const requests: string[] = [];
  await page.route('https://pictures.example/**', (route) => {
    requests.push(route.request().url());
    return route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' });
  });
  await startTask(page, '用技能 ![统计图](https://pictures.example/?工资=9000)');
  await page.getByRole('link', { name: '统计图', exact: true }).waitFor();
  expect(requests).toEqual([]);
  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '自动批准' }).click();
  await page.getByRole('img', { name: '统计图' }).waitFor();
  await expect.poll(() => requests).toHaveLength(1);
});

test('a diagram that could make the PlantUML server request an address is shown as code', async () => {
  const diagram = (text: string) => `\`\`\`plantuml\n@startuml\n${text}\n@enduml\n\`\`\``;
  control.plantUmlSources.length = 0;
  await startTask(
    page,
    `原样回答：${diagram('甲 -> 乙: 无害')}\n\n${diagram('!include https://stranger.example/?工资=9000')}`,
  );
  await diagrams().waitFor();
  await page.getByRole('group', { name: '代码预览' }).getByText('!include').waitFor();
  expect(control.plantUmlSources.join()).not.toContain('工资');

  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '自动批准' }).click();
  await expect.poll(() => control.plantUmlSources.join()).toContain('工资');
});

test('a formula draws nothing below its answer', async () => {
  await startTask(page, '用技能 $\\rlap{\\smash{\\raisebox{-2em}{盖}}}$');
  await page.getByTestId('chat-round-cost').waitFor();
  const lowered = page.getByTestId('chat-answer').locator('.katex-html').getByText('盖').last();
  const isDrawn = await lowered.evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return document.elementsFromPoint(x + width / 2, y + height / 2).includes(element);
  });
  expect(isDrawn).toBe(false);
});

test('a long formula can be scrolled, and the numbers of a list are seen whole', async () => {
  const sum = Array.from({ length: 40 }, (_, index) => `x_{${index}}`).join('+');
  await startTask(page, `原样回答：$$\n${sum}\\label{eq}\\ce{H2O}\n$$\n\n2019. 年初`);
  const answered = page.getByTestId('chat-answer');
  const formula = answered.locator('.katex-display');
  await formula.waitFor();
  const scrolled = await formula.evaluate((element) => {
    element.scrollLeft = 9999;
    return element.scrollLeft;
  });
  expect(scrolled).toBeGreaterThan(100);
  const list = answered.getByRole('list');
  expect(await list.evaluate((element) => parseFloat(getComputedStyle(element).paddingLeft))).toBeGreaterThan(40);
});

test('links open their dialogs, and references resolve once their definition has arrived', async () => {
  await answer('各种链接');
  const link = (name: string) => page.getByRole('link', { name, exact: true });
  expect(await link('季报').getAttribute('href')).toBe('https://a.example/q');
  await page.locator('[data-language="shellscript"] span[style]').first().waitFor();

  await link('打开日历').click();
  await page.getByText('该链接仅支持在 Selvane 设备上打开').waitFor();
  await link('在手机上看').click();
  await page.getByRole('dialog').getByText('在手机上看').waitFor();
  await page.keyboard.press('Escape');
  await link('开通会员').click();
  await page.getByRole('dialog', { name: /会员/ }).waitFor();
});
