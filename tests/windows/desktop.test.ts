// The tray icon, notifications and file dialogs under Wine, on a virtual display.
import { mkdir, writeFile } from 'node:fs/promises';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopPresence } from '#shell';
import { Screen, canShowWindows } from '../support/screen.ts';
import { WindowsPlatform } from './platform/windows-platform.ts';
import { Wine, whyNoWine } from './wine.ts';

declare const events: string[];
declare const presence: DesktopPresence;

const reason = whyNoWine();
let wine: Wine;
let windows: WindowsPlatform;
const screen = new Screen();

beforeAll(async () => {
  if (reason || !canShowWindows) return;
  await screen.start();
  screen.launch('trayer', '--widthtype', 'request', '--align', 'right');
  wine = await Wine.create();
  windows = await WindowsPlatform.start(wine, { DISPLAY: screen.display });
});
