import type { Page } from 'playwright-core';

/** Switches plug-ins as the settings do, and reloads the page, which reads the switches only when it starts. */
export async function switchDockPlugins(page: Page, switches: { on?: string[]; off?: string[] }): Promise<void> {
  await page.evaluate(({ on = [], off = [] }) => {
    localStorage.setItem('zarn.dockPluginEnabled', JSON.stringify(on));
    localStorage.setItem('zarn.dockPluginDisabled', JSON.stringify(off));
  }, switches);
  await page.reload();
}
