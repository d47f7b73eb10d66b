import { once } from 'node:events';
import { networkInterfaces } from 'node:os';
import { text } from 'node:stream/consumers';
import { withTimeout } from '#shared/lib/async';
import { startHelper } from './start-helper.ts';

/** Most networks announce no script, and Windows may look for it for a long time. All requests together wait this long. */
const WAIT_MS = 1000;
/** The wait where the former network had a script: a direct connection would fail there, and the agent would get it too. */
const EXPECTED_WAIT_MS = 5000;

/** The addresses of this computer, which tell one network from another. */
let network = '';
let script: string | undefined;
let search: Promise<void> = Promise.resolve();

/** Returns the address of the script that the network announces, if Windows is set to detect it. Looks once in each network. */
export async function detectedProxyScript(): Promise<string | undefined> {
  const current = JSON.stringify(networkInterfaces());
  if (current !== network) {
    const waitMs = script ? EXPECTED_WAIT_MS : WAIT_MS;
    [network, script] = [current, undefined];
    const found = findScript().then(
      (address) => void (current === network && (script = address || undefined)),
      () => undefined,
    );
    search = withTimeout(found, waitMs, () => undefined);
  }
  await search;
  return script;
}

async function findScript(): Promise<string> {
  const helper = startHelper({ detectsProxyScript: true });
  const [found] = await Promise.all([text(helper.stdout), once(helper, 'exit')]);
  return found;
}
