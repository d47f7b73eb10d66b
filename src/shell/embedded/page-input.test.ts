import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { BrowserClipboard } from './clipboard.ts';
import { type InputCommand, PageInput } from './page-input.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const letter = (text: string): InputCommand => ({ type: 'insert', text });

test("the user's keys wait for the agent in their order, but not for one that is stuck", async () => {
  const typed: string[] = [];
  const session = {
    async send(method: string, params: { text?: string }) {
      if (method === 'Input.insertText') typed.push(params.text!);
      return {};
    },
  } as unknown as DevToolsSession;
  const input = new PageInput({
    session,
    foreignFrames: () => [],
    clipboard: {} as BrowserClipboard,
    onCopied() {},
    onAction() {},
  });
  let goOn = () => {};
  const acting = input.takeTurn(async () => {
    await new Promise<void>((resolve) => (goOn = resolve));
    input.requireTurn(false);
  });
  await vi.advanceTimersByTimeAsync(5000);
  for (const text of '你好') void input.send(letter(text));
  await vi.advanceTimersByTimeAsync(900);
  expect(typed).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(typed).toEqual(['你', '好']);
  goOn();
  await expect(acting).rejects.toThrow('只执行了一部分');
});
