import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { DevToolsPipe } from '../browser/devtools-pipe.ts';
import { PAGE_URL } from '../page-origin.ts';
import { Pages } from './pages.ts';

test("the browser's own pages are left alone, even if they come before the main page", async () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()];
  const openExternal = vi.fn();
  const pages = new Pages(new DevToolsPipe(toBrowser, fromBrowser), openExternal);
  const attach = (targetId: string, url: string) => {
    const params = { sessionId: `session ${targetId}`, targetInfo: { targetId, url, type: 'page' } };
    fromBrowser.write(`${JSON.stringify({ method: 'Target.attachedToTarget', params })}\0`);
  };
  attach('sign-in', 'https://login.example/');
  attach('main', `${PAGE_URL}#/tasks`);
  attach('sidebar', 'edge://sidebar/');
  expect((await pages.main).targetId).toBe('main');

  const sent = () =>
    String(toBrowser.read() ?? '')
      .split('\0')
      .filter(Boolean)
      .map((text) => JSON.parse(text));
  const commands = sent();
  for (const targetId of ['sign-in', 'sidebar']) {
    const toPage = commands.filter(({ sessionId }) => sessionId === `session ${targetId}`);
    expect(toPage.map(({ method }) => method)).toEqual(['Runtime.runIfWaitingForDebugger']);
  }
  expect(commands.map(({ method }) => method)).not.toContain('Target.closeTarget');
  expect(openExternal).not.toHaveBeenCalled();
});
