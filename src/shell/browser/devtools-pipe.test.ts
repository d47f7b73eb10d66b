import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { DevToolsPipe } from './devtools-pipe.ts';

test('reassembles messages split across chunks', async () => {
  const fromBrowser = new PassThrough();
  const pipe = new DevToolsPipe(new PassThrough(), fromBrowser);
  const titles: string[] = [];
  pipe.browser.on('Target.targetInfoChanged', ({ targetInfo }) => titles.push(targetInfo.title));
  const response = pipe.browser.send('Browser.getVersion');

  const messages = [
    { method: 'Target.targetInfoChanged', params: { targetInfo: { title: '对话' } } },
    { method: 'Target.targetInfoChanged', params: { targetInfo: { title: '设置' } } },
    { id: 1, result: { product: 'browser' } },
  ];
  const bytes = Buffer.from(messages.map((message) => `${JSON.stringify(message)}\0`).join(''));
  for (let at = 0; at < bytes.length; at += 70) fromBrowser.write(bytes.subarray(at, at + 70));

  expect(await response).toEqual({ product: 'browser' });
  expect(titles).toEqual(['对话', '设置']);
});

test('a pending call rejects when its page or the browser closes', async () => {
  const fromBrowser = new PassThrough();
  const pipe = new DevToolsPipe(new PassThrough(), fromBrowser);
  const page = pipe.page('first');
  const toPage = page.send('Page.reload');
  fromBrowser.write('{"method":"Target.detachedFromTarget","params":{"sessionId":"first"}}\0');
  await expect(toPage).rejects.toThrow('Page.reload');
  await expect(page.send('Page.reload')).rejects.toThrow('Page.reload');

  const toBrowser = pipe.browser.send('Browser.close');
  fromBrowser.end();
  await expect(toBrowser).rejects.toThrow('Browser.close');
});
