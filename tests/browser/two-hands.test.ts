import { afterAll, beforeAll, expect, test } from 'vitest';
import type { EmbeddedCommand } from '#shared/desktop/embedded';
import { startAgentBrowser } from './agent-browser.ts';
import type { BrowserTab } from './browser-client.ts';

let agent: Awaited<ReturnType<typeof startAgentBrowser>>;

beforeAll(async () => {
  agent = await startAgentBrowser();
});
afterAll(() => agent.dispose());

const mouse = { type: 'mouse', x: 0, y: 0, button: 'left', clickCount: 1, modifiers: 0, deltaX: 0, deltaY: 0 } as const;
const press = { ...mouse, action: 'mousePressed', buttons: 1 } as const;
const release = { ...mouse, action: 'mouseReleased', buttons: 0 } as const;

async function refOf(tab: BrowserTab, name: string): Promise<string> {
  return (await tab.elements()).find((element) => element.name === name)!.ref;
}

/** Clicks like the user at the start of an element. */
async function click(tab: BrowserTab, selector: string): Promise<void> {
  const { rect } = await tab.find(selector);
  const at = { x: rect.x + 4, y: rect.y + 4 };
  agent.user({ ...press, ...at });
  agent.user({ ...release, ...at });
}

test('a row that moves while the agent points at it is clicked all the same, and not its neighbour', async () => {
  const tab = await agent.client.open(
    agent.page(`<output></output><main></main><script>
      const row = (name) => '<p><button onclick="document.querySelector(\\'output\\').append(textContent)">取消 ' + name + '</button></p>';
      const list = document.querySelector('main');
      list.innerHTML = [1, 2, 3].map(row).join('');
      list.addEventListener('mousemove', () => list.insertAdjacentHTML('afterbegin', row('新')), { once: true });
    </script>`),
  );
  await tab.act('click', { ref: await refOf(tab, '取消 2') });
  expect(await tab.text('output')).toBe('取消 2');
});

test.each([
  ['a list', { ref: true }, '上海', 'list.innerHTML = list.innerHTML'],
  ['a chart', { x: 30, y: 30 }, '点', 'list.innerHTML = `<b style="position: fixed; inset: 0">点</b>`'],
])('%s that the page draws anew while the pointer moves can be clicked', async (_name, target, hit, draw) => {
  const tab = await agent.client.open(
    agent.page(`<output></output><ul><li><button>北京</button><li><button>上海</button></ul><script>
      const list = document.querySelector('ul');
      list.onmousemove = () => { ${draw} };
      list.onclick = (event) => document.querySelector('output').append(event.target.textContent);
    </script>`),
  );
  await tab.act('click', 'ref' in target ? { ref: await refOf(tab, '上海') } : target);
  expect(await tab.text('output')).toBe(hit);
});

test('a page that comes back does not take the refs of the one that was left', async () => {
  const detail = agent.page('<button onclick="history.back()">返回</button><button>打印</button>');
  const tab = await agent.client.open(agent.page(`<a href="${detail}">合同</a><button>删除</button>`));
  await tab.act('click', { ref: await refOf(tab, '合同') });
  const [back, print] = [await refOf(tab, '返回'), await refOf(tab, '打印')];
  await tab.act('click', { ref: back });
  await expect.poll(() => tab.text()).toContain('删除');
  expect(await tab.act('click', { ref: print })).toMatchObject({ error: { code: 'STALE_REF' } });
});

test.each([
  ['a text field', '<input id="own" value="甲丙">'],
  ['an editor', '<div id="own" contenteditable>甲丙</div>'],
  ['an editor in a frame', `<iframe srcdoc="<div id='own' contenteditable>甲丙</div>"></iframe>`],
])('what the user types goes on where they were in %s after the agent has written elsewhere', async (_name, html) => {
  const tab = await agent.client.open(agent.page(`${html}<input aria-label="金额">`));
  await click(tab, '#own');
  const key = { type: 'key', key: 'ArrowRight', code: 'ArrowRight', keyCode: 39, modifiers: 0 } as const;
  for (const action of ['keyDown', 'keyUp'] as const)
    agent.user({ ...key, action, location: 0, isRepeated: false, text: '' });
  const filled = await tab.act('type', { ref: await refOf(tab, '金额'), text: '1200' });
  agent.user({ type: 'insert', text: '乙' });
  expect(filled).toMatchObject({ value: '1200' });
  await expect.poll(() => tab.text('#own')).toBe('甲乙丙');
  expect(await tab.text('input[aria-label]')).toBe('1200');
});

test("what the user types doesn't go into the agent's field if theirs is gone by then", async () => {
  const tab = await agent.client.open(
    agent.page(
      '<input id="own"><input id="amount" aria-label="金额" oninput="document.querySelector(`#own`)?.remove()">',
    ),
  );
  await click(tab, '#own');
  await tab.act('type', { ref: await refOf(tab, '金额'), text: '1200' });
  agent.user({ type: 'insert', text: '乙' });
  await click(tab, '#amount');
  agent.user({ type: 'insert', text: '￥' });
  await expect.poll(() => tab.text('#amount')).toBe('￥1200');
});

test('what the user types goes on where they were in a frame of another site, also beside one that is busy', async () => {
  const frame = (host: string, html: string, inset = '0') => {
    const address = agent.page(html).replace('127.0.0.1', `${host}.localhost`);
    return `<iframe src="${address}" style="position: fixed; inset: ${inset}; border: 0"></iframe>`;
  };
  const editor = frame('editor', '<div contenteditable style="position: fixed; inset: 0"></div>');
  const busy = '<script>onmessage = () => { for (const end = Date.now() + 5000; Date.now() < end;); }</script>';
  const tab = await agent.client.open(
    agent.page(`<input aria-label="金额" oninput="frames[0].postMessage('', '*')">
      ${frame('advert', busy, '50px 0 auto')}${frame('office', editor, '250px 0 0')}`),
  );
  const at = { x: 200, y: 260 };
  // The first clicks may come before the frame is shown.
  const write = async () => {
    agent.user({ ...press, ...at });
    agent.user({ ...release, ...at });
    agent.user({ type: 'insert', text: '甲' });
    return tab.text();
  };
  await expect.poll(write, { interval: 500 }).toContain('甲');
  await tab.act('type', { ref: await refOf(tab, '金额'), text: '1200' });
  agent.user({ type: 'insert', text: '乙' });
  await expect.poll(() => tab.text()).toContain('甲乙');
});

test.each<[string, EmbeddedCommand, EmbeddedCommand]>([
  ['holds a mouse button', press, release],
  ['composes a word', { type: 'compose', text: 'ni' }, { type: 'insert', text: '你' }],
])('the agent waits while the user %s', async (_name, begin, end) => {
  const tab = await agent.client.open(agent.page('<button onclick="textContent = `已保存`">保存</button>'));
  const ref = await refOf(tab, '保存');
  agent.user(begin);
  const clicking = tab.act('click', { ref });
  expect(await tab.call('wait', { text: '已保存', timeoutMs: 3000 })).toMatchObject({ error: { code: 'TIMEOUT' } });
  agent.user(end);
  expect(await clicking).toMatchObject({ status: 200 });
  expect(await tab.text()).toBe('已保存');
});

test('what the user has submitted is not cancelled when the agent wants to leave the page', async () => {
  const tab = await agent.client.open(
    agent.page(`<form><input name="html" style="display: block"><input type="hidden" name="delay" value="4000">
      <button id="send">提交</button></form>`),
  );
  await click(tab, 'input[name="html"]');
  agent.user({ type: 'insert', text: '已收到' });
  await click(tab, '#send');
  expect(await tab.call('navigate', { url: agent.page('') })).toMatchObject({ error: { code: 'BAD_REQUEST' } });
  await expect.poll(() => tab.text()).toBe('已收到');
});
