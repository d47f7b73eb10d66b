import { BRIDGE_PATH, PAGE_HOST, PAGE_URL } from '../page-origin.ts';
import { BridgeClient } from './bridge-client.ts';
import { suppressBrowserDefaults } from './browser-defaults.ts';
import { exposeHeldFiles } from './held-files.ts';
import { hideLinkAddresses } from './link-addresses.ts';
import { openWebLinksOutside } from './web-links.ts';
import { createZarnApi } from './zarn-api.ts';

/** Prepended by the shell, in a scope that other scripts can't access. */
declare const BRIDGE_KEY: string;

// The browser runs this in every document of the window, including frames and other origins.
suppressBrowserDefaults();
hideLinkAddresses();
if (window === window.top && location.href.startsWith(PAGE_URL)) {
  const zarn = createZarnApi(new BridgeClient(`ws://${PAGE_HOST}${BRIDGE_PATH}`, BRIDGE_KEY));
  Object.defineProperty(window, 'zarn', { value: zarn });
  exposeHeldFiles();
  openWebLinksOutside((url) => {
    zarn.app.openExternal(url).catch(() => undefined);
  });
}
