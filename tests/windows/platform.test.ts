// Calls the Windows platform's operations under Wine, one by one.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { WindowsPlatform } from './platform/windows-platform.ts';
import { Wine, whyNoWine } from './wine.ts';

const reason = whyNoWine();
let wine: Wine;
let windows: WindowsPlatform;

beforeAll(async () => {
  if (reason && process.env.ZARN_REQUIRE_PROGRAMS) throw new Error(`This test ${reason}`);
  if (reason) return;
  wine = await Wine.create();
  windows = await WindowsPlatform.start(wine);
});
beforeEach(({ skip, onTestFailed }) => {
  skip(reason !== undefined, reason);
  onTestFailed(async () => console.error(await wine.output()));
});
afterAll(async () => {
  windows?.dispose();
  await wine?.dispose();
});

test('a sealed secret opens again', async () => {
  const [sealed, opened] = await windows.evaluate(async (platform, secret) => {
    const text = await platform.protect(secret);
    return [text, await platform.unprotect(text)];
  }, '密码 🔑');
  expect(sealed).not.toContain('密码');
  expect(opened).toBe('密码 🔑');
});

test('the registry keeps a text with any characters, and forgets it', async () => {
  const texts = await windows.evaluate(({ registry }, text) => {
    const key = 'HKCU\\Software\\PelvoDevuTest';
    const read = () => registry!.readText(key, 'name');
    registry!.writeText(key, 'name', text);
    const written = read();
    registry!.remove(key, 'name');
    return [written, read() ?? 'none'];
  }, '林 "晓" ẞ\n2');
  expect(texts).toEqual(['林 "晓" ẞ\n2', 'none']);
});
