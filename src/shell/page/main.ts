import { BRIDGE_PATH, PAGE_HOST, PAGE_URL } from '../page-origin.ts';
import { BridgeClient } from './bridge-client.ts';
import { showHeldFiles } from './held-files.ts';
import { openWebLinksOutside } from './web-links.ts';
import { createZarnApi } from './zarn-api.ts';

/** Put in front of this script by the shell, in a scope that no other script sees. */
declare const BRIDGE_KEY: string;

// The browser runs this in every document of the window, frames and foreign pages included.
if (window === window.top && location.href.startsWith(PAGE_URL)) {
  const zarn = createZarnApi(new BridgeClient(`ws://${PAGE_HOST}${BRIDGE_PATH}`, BRIDGE_KEY));
  Object.defineProperty(window, 'zarn', { value: zarn });
  showHeldFiles();
  openWebLinksOutside((url) => {
    zarn.app.openExternal(url).catch(() => undefined);
  });
}
