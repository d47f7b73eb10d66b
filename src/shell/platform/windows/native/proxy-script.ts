import { promisify } from 'node:util';
import { loadKoffi, windowsLibrary } from './library.ts';

const winhttp = windowsLibrary(
  'winhttp.dll',
  {
    WinHttpOpen: 'void *(str16 agent, uint32_t access, str16 proxy, str16 bypassed, uint32_t flags)',
    WinHttpGetProxyForUrl: 'int32_t (void *session, str16 url, const ProxySearch *search, _Out_ ProxyFound *found)',
    WinHttpCloseHandle: 'int32_t (void *session)',
    WinHttpGetIEProxyConfigForCurrentUser: 'int32_t (_Out_ UserProxy *settings)',
    WinHttpDetectAutoProxyConfigUrl: 'int32_t (uint32_t ways, _Out_ void **script)',
  },
  {
    ProxySearch: {
      flags: 'uint32_t',
      detection: 'uint32_t',
      script: 'str16',
      reserved: 'void *',
      reservedNumber: 'uint32_t',
      signsIn: 'int32_t',
    },
    UserProxy: { detects: 'int32_t', script: 'void *', proxy: 'void *', bypassed: 'void *' },
    ProxyFound: { access: 'uint32_t', proxy: 'void *', bypassed: 'void *' },
  },
);
const kernel32 = windowsLibrary('kernel32.dll', { GlobalFree: 'void *(void *memory)' });

const NO_PROXY = 1;
const USE_SCRIPT = 2;
const [DHCP, DNS] = [1, 2];

/**
 * Runs the proxy script at an address. Returns the proxy's setting for the URL, or undefined for a direct connection.
 * Rejects if the script can't be run.
 */
export async function runProxyScript(script: string, url: string): Promise<string | undefined> {
  const session = winhttp.WinHttpOpen('PelvoDevu', NO_PROXY, null, null, 0) as bigint;
  const search = { flags: USE_SCRIPT, detection: 0, script, reserved: null, reservedNumber: 0, signsIn: 1 };
  const found: { proxy?: bigint | null; bypassed?: bigint | null } = {};
  try {
    const isFound: number = await promisify(winhttp.WinHttpGetProxyForUrl.async)(session, url, search, found);
    if (!isFound) throw new Error(`the proxy script at ${script} can't be run`);
    return found.proxy ? loadKoffi().decode.string16(found.proxy) : undefined;
  } finally {
    for (const text of [found.proxy, found.bypassed]) if (text) kernel32.GlobalFree(text);
    winhttp.WinHttpCloseHandle(session);
  }
}

/**
 * Returns the address of the proxy script that the network announces, if Windows is set to detect one. Rejects if the script
 * can't be run: where a name server answers for every name, Windows finds one that doesn't exist.
 */
export async function detectProxyScript(): Promise<string | undefined> {
  const settings: { detects?: number; script?: bigint | null; proxy?: bigint | null; bypassed?: bigint | null } = {};
  const hasSettings = winhttp.WinHttpGetIEProxyConfigForCurrentUser(settings) as number;
  for (const text of [settings.script, settings.proxy, settings.bypassed]) if (text) kernel32.GlobalFree(text);
  if (!hasSettings || !settings.detects) return undefined;
  const found: [bigint | null] = [null];
  if (!(await promisify(winhttp.WinHttpDetectAutoProxyConfigUrl.async)(DHCP | DNS, found))) return undefined;
  const script = loadKoffi().decode.string16(found[0]);
  kernel32.GlobalFree(found[0]);
  await runProxyScript(script, 'https://www.example.com/');
  return script;
}
