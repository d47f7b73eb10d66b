// What the application reads from Windows and registers there, under Wine.
import { spawnSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import type { OfficeTools } from '#shell/platform/office';
import { WindowsPlatform } from './platform/windows-platform.ts';
import { setUpWine, wine } from './set-up.ts';
import { APP_DATA } from './wine.ts';

/**
 * These two exist in the process under Wine, where `main.ts` makes them global. Here they are
 * types alone, so use them only within functions passed to `evaluate`.
 */
declare const officeTools: OfficeTools;
declare const followTimeZone: () => () => void;

let windows: WindowsPlatform;

setUpWine(async () => {
  windows = await WindowsPlatform.start(wine);
  return () => windows.dispose();
});

/**
 * `/f` overwrites an existing value without asking. Otherwise `reg` would wait for an answer when
 * a test sets the same value again.
 */
const setValue = (key: string, name: string, type: string, data: string) =>
  wine.run('reg', 'add', key, '/v', name, '/t', type, '/d', data, '/f');

test('reads a text that only one registry view has', async () => {
  const key = 'HKLM\\SOFTWARE\\PelvoDevuTest';
  // `/reg:32` writes to the 32-bit view. Windows keeps `HKLM\SOFTWARE` apart for the two views, so
  // the 64-bit one finds nothing and gives `none`.
  await wine.run('reg', 'add', key, '/ve', '/d', 'C:\\WINWORD.EXE', '/f', '/reg:32');
  const found = await windows.evaluate(
    (_, name) => (['64', '32'] as const).map((view) => officeTools.readRegistryText(name, view) ?? 'none'),
    key,
  );
  expect(found).toEqual(['none', 'C:\\WINWORD.EXE']);
});

test("the stored PATH has the machine's folders before the user's, without variables", async () => {
  // The 300 folders of 8 characters make 2400, so a read that stops at a short fixed length would
  // fail the match. `%SystemRoot%` is stored as it stands and has to come back as `C:\windows`.
  await setValue('HKCU\\Environment', 'Path', 'REG_EXPAND_SZ', `%SystemRoot%\\我的;${'C:\\long;'.repeat(300)}`);
  const path = await windows.evaluate(({ terminal }) => terminal.readStoredPath());
  expect(path).toMatch(/^C:\\windows\\system32;.*;C:\\windows\\我的;(C:\\long;){300}$/i);
});

test("the clock keeps Windows' time zone", async () => {
  const offsets = await windows.evaluate(() => {
    const atStart = new Date().getTimezoneOffset();
    const { setInterval } = globalThis;
    // Runs the check at once as well as on its schedule, so the test needn't wait for the
    // interval. `followTimeZone` looks up the global when it is called and therefore gets this
    // replacement.
    globalThis.setInterval = ((check: () => void, ms: number) => {
      check();
      return setInterval(check, ms);
    }) as typeof setInterval;
    // The second call stops the following again right after its first check, so no timer stays
    // behind in the process that later tests share.
    followTimeZone()();
    globalThis.setInterval = setInterval;
    return [process.env.TZ ?? 'from Windows', atStart, new Date().getTimezoneOffset()];
  });
  // The offset is negative east of Greenwich: eight hours ahead are 8 × 60 = 480 minutes, hence
  // -480. It has to be the same before and after the check, with `TZ` still unset.
  expect(offsets).toEqual(['from Windows', -480, -480]);
});

test('auto-start is on until the user switches it off in the Task Manager', async () => {
  const version = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
  const entry = { id: 'pelvoDevu', name: 'PelvoDevu', launch: ['C:\\My Apps\\node.exe', 'main.js'] };
  const isEnabled = () => windows.evaluate(({ autoLaunch }, each) => autoLaunch.isEnabled(each), entry);
  const setEnabled = (enabled: boolean) =>
    windows.evaluate(({ autoLaunch }, [each, on]) => autoLaunch.setEnabled(each, on), [entry, enabled] as const);
  // Writes the state that the Task Manager keeps beside the `Run` entry, under the same name. The
  // entry itself stays untouched.
  const approve = (state: string) =>
    setValue(`${version}\\Explorer\\StartupApproved\\Run`, entry.id, 'REG_BINARY', state);

  await setEnabled(false);
  expect(await isEnabled()).toBe(false);
  // A state from earlier that says "off" must not outlast the user's switching it on in the
  // application, so the next check expects `true`.
  await approve('0300000012AB');
  await setEnabled(true);
  expect(await isEnabled()).toBe(true);
  const command = await windows.evaluate(
    ({ registry }, key) => registry!.readText(key, 'pelvoDevu'),
    `${version}\\Run`,
  );
  // Each part has its own quotes, without which the space in `My Apps` would split the path.
  // `conhost.exe --headless` runs the console program without a window.
  expect(command).toMatch(/^".*\\conhost.exe" "--headless" "C:\\My Apps\\node.exe" "main.js"$/i);
  // The same state as before, but now written after the switching on. This time it has to win,
  // although the `Run` entry still exists.
  await approve('0300000012AB');
  expect(await isEnabled()).toBe(false);
  await approve('020000000000');
  expect(await isEnabled()).toBe(true);
  await setEnabled(false);
  expect(await isEnabled()).toBe(false);
});

test('the Start menu and the registry identify the application', async () => {
  const classId = '{8F3B9C21-4A7E-4D5A-9C11-C1A0D35A70B1}';
  // The presence is closed as soon as it is open. What the test reads afterwards is therefore what
  // remains in the Start menu and the registry without it.
  await windows.evaluate((platform, activatorId) => {
    platform
      .openPresence({
        name: '林 Devu',
        appId: 'com.example',
        activatorId,
        iconPath: 'C:\\windows\\win.ini',
        dataDir: 'C:\\data',
        launch: ['C:\\My Apps\\node.exe', 'C:\\My Apps\\main.js'],
        log: console,
        trayMenu: [],
        onTrayClick() {},
        onNotificationClick() {},
      })
      .dispose();
  }, classId);
  const menu = `${APP_DATA}\\Microsoft\\Windows\\Start Menu\\Programs`;
  const link = wine.linuxPath(`${menu}\\林 Devu.lnk`);
  const launch = Buffer.from('"--headless" "C:\\My Apps\\node.exe" "C:\\My Apps\\main.js"', 'utf16le');
  // As long as the shortcut can't be read, the empty buffer stands in for it and contains nothing,
  // so the poll below tries again instead of failing.
  const isWritten = async () => (await readFile(link).catch(() => Buffer.alloc(0))).includes(launch);
  // Wine doesn't save the shortcut's properties.
  await expect.poll(isWritten).toBe(true);
  const values = await windows.evaluate(({ registry }, id) => {
    const app = 'HKCU\\Software\\Classes\\AppUserModelId\\com.example';
    // COM looks under `LocalServer32` for the command that starts the program of a class. It has
    // to be the same launch command as in the shortcut.
    const server = `HKCU\\Software\\Classes\\CLSID\\${id}\\LocalServer32`;
    const names = ['DisplayName', 'IconUri', 'CustomActivator'];
    return [...names.map((name) => registry!.readText(app, name)), registry!.readText(server, '')];
  }, classId);
  expect(values.slice(0, 3)).toEqual(['林 Devu', 'C:\\windows\\win.ini', classId]);
  expect(values[3]).toMatch(/conhost.exe" "--headless" "C:\\My Apps\\node.exe" "C:\\My Apps\\main.js"$/i);
});

test('returns the trusted root certificates without those that the user distrusts', async () => {
  // The certificates cross from Wine as PEM text, since objects of `X509Certificate` wouldn't
  // survive JSON. They are parsed on this side.
  const read = async () =>
    (await windows.evaluate((platform) => platform.systemCertificates())).map((pem) => new X509Certificate(pem));
  const [first, ...others] = await read();
  const { raw, fingerprint } = first!;
  // Three 32-bit numbers, 12 bytes in all, precede the certificate, and the last is its length. A
  // certificate of 1000 bytes thus gives a value of 1012 bytes, or 2024 hexadecimal digits.
  const header = Buffer.from(new Uint32Array([32, 1, raw.length]).buffer);
  const store = 'HKCU\\Software\\Microsoft\\SystemCertificates\\Disallowed\\Certificates';
  const blob = Buffer.concat([header, raw]).toString('hex');
  // Windows names the key of a stored certificate by its SHA-1 fingerprint without separators, so
  // `AB:CD` becomes `ABCD`.
  await setValue(`${store}\\${fingerprint.replaceAll(':', '')}`, 'Blob', 'REG_BINARY', blob);
  // The first certificate has to be gone, and the others have to come in the same order as before.
  expect((await read()).map((each) => each.fingerprint)).toEqual(others.map((each) => each.fingerprint));
});

test('a proxy script chooses the proxy, and learns only the origin', async () => {
  const found = await windows.evaluate(async ({ registry, systemProxy }) => {
    const settings = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
    const script = `function FindProxyForURL(url, host) {
      return url == 'https://a.test/' ? 'PROXY proxy.test:8080; DIRECT' : 'DIRECT';
    }`;
    // An evaluated function can't import, so it gets Node's modules through the global `process`.
    const server = process.getBuiltinModule('http').createServer((_, response) => response.end(script));
    await new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(undefined)));
    const { port } = server.address() as { port: number };
    registry!.writeText(settings, 'AutoConfigURL', `http://127.0.0.1:${port}/proxy.pac`);
    const proxies = await Promise.all(['wss://a.test/path?key=1', 'https://b.test'].map((url) => systemProxy(url)));
    server.close();
    server.closeAllConnections();
    // Nothing is expected to listen on this port, so the script can't be fetched. That has to be
    // reported as an error and not taken for a direct connection.
    registry!.writeText(settings, 'AutoConfigURL', 'http://127.0.0.1:1/proxy.pac');
    const failed = await systemProxy('https://a.test').catch((error: Error) => error.message);
    registry!.remove(settings, 'AutoConfigURL');
    return [...proxies.map((proxy) => proxy ?? 'direct'), failed, (await systemProxy('https://a.test')) ?? 'direct'];
  });
  expect(found).toEqual(['http://proxy.test:8080', 'direct', expect.stringContaining('proxy script'), 'direct']);
});

test('a proxy script whose server never answers holds up neither file access nor the exit', async () => {
  // A process of its own, so that its exit can be observed while `windows` stays for the other
  // tests.
  const away = await WindowsPlatform.start(wine);
  const settings = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
  const content = await away.evaluate(async ({ registry, systemProxy }, key) => {
    const server = process.getBuiltinModule('net').createServer();
    await new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(undefined)));
    const { port } = server.address() as { port: number };
    registry!.writeText(key, 'AutoConfigURL', `http://127.0.0.1:${port}/proxy.pac`);
    const asked = new Promise((resolve) => server.once('connection', resolve));
    // More than Node has threads for files.
    for (const name of 'abcdef') void systemProxy(`https://${name}.test`).catch(() => undefined);
    // Goes on only when a request has reached the silent server, so the file is read while the
    // script is still awaited.
    await asked;
    // Node reads files in a pool of four threads by default. If the six questions above blocked
    // that pool, this read would never finish.
    return process.getBuiltinModule('fs').promises.readFile('C:\\windows\\win.ini', 'utf8');
  }, settings);
  expect(content).not.toBe('');
  const programs = wine.programs().length;
  away.dispose();
  // The application and the process that runs its proxy scripts.
  await expect.poll(() => wine.programs().length).toBe(programs - 2);
  // The setting outlives the process that wrote it, as both use the same registry. It is removed
  // through `windows` because `away` has ended.
  await windows.evaluate(({ registry }, key) => registry!.remove(key, 'AutoConfigURL'), settings);
});

test('answers the challenge of a proxy with a login of Windows', async ({ skip }) => {
  // Wine calls this program.
  skip(!process.env.ZARN_REQUIRE_PROGRAMS && spawnSync('which', ['ntlm_auth']).status !== 0, 'needs ntlm_auth');
  // From the domain "CORP".
  const challenge =
    'TlRMTVNTUAACAAAACAAIADgAAAABgoEAAAECAwQFBgcAAAAAAAAAABAAEABAAAAAAAAAAAAAAABDAE8AUgBQAAIACABDAE8AUgBQAAAAAAA=';
  const tokens = await windows.evaluate(async ({ startProxyLogin }, received) => {
    const login = startProxyLogin!('NTLM', 'proxy.test', { username: 'CORP\\lin', password: '密码' });
    // The first call has no input and gives the opening message. The second takes the proxy's
    // challenge and gives the answer to it, so the order matters.
    const sent = [await login.next(), await login.next(Buffer.from(received, 'base64'))];
    login.end();
    // Latin-1 maps each byte to one character, so the binary tokens pass through JSON unchanged.
    // UTF-8 would replace invalid bytes.
    return sent.map((token) => token.toString('latin1'));
  }, challenge);
  expect(tokens[0]).toMatch(/^NTLMSSP\0\u0001/);
  expect(tokens[1]).toMatch(/^NTLMSSP\0\u0003/);
  // The names are in UTF-16, where each of these letters is followed by a zero byte. Without the
  // zeros, domain and user stand side by side as `CORPlin`.
  expect(tokens[1]!.replaceAll('\0', '')).toContain('CORPlin');
});
