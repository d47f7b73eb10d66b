import { type Browser, chromium } from 'playwright-core';
import { createPlatform } from '#shell';
import { findBrowser } from '../../src/shell/browser/find-browser.ts';

/** The application's browser, driven by Playwright alone, to compare with. */
export function launchPlainBrowser(dataDir: string): Promise<Browser> {
  return chromium.launch({ executablePath: findBrowser(createPlatform({ dataDir }), process.env) });
}
