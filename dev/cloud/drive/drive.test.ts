/*
 * Tests the drive over HTTP against a shared cloud: sign-in, upload in ranges, download,
 * separation of accounts, and filtered, paged listings. Each test first calls authorize, which
 * walks through the whole device-code sequence and returns a fetch helper that carries the token.
 * The tests also reach into the cloud's stored drives and control object, to check what was saved
 * and to queue faults for the next request.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import {
  DRIVE_AUTH_PATHS,
  DRIVE_FILES_PATH,
  DRIVE_SPACE_FULL_CODE,
  DRIVE_UPLOAD_PATH,
  driveContentRange,
} from '#shared/drive/protocol';
import { ACCOUNTS, type Account } from '../accounts.ts';
import { sharedCloud } from '../testing/shared-cloud.ts';

const cloud = sharedCloud();
/**
 * An absolute address replaces the base, so the same helper can follow the upload link that the
 * service returns.
 */
const send = (path: string, init?: RequestInit) => fetch(new URL(path, cloud().drivePage), init);
const json = async (response: Promise<Response>) => (await (await response).json()) as Record<string, string>;
const post = (path: string, form: Record<string, string>) =>
  send(path, { method: 'POST', body: new URLSearchParams(form) });

/** Goes through the device-code authorization and returns a `send` that carries the token. */
async function authorize({ sub }: Account = ACCOUNTS[0]) {
  const { CLOUD_DRIVE_CLIENT_ID: client_id = '', CLOUD_DRIVE_CLIENT_SECRET: client_secret = '' } = cloud().driveEnv;
  const { device_code: code = '' } = await json(post(DRIVE_AUTH_PATHS.deviceCode, { client_id }));
  const poll = () => json(post(DRIVE_AUTH_PATHS.token, { grant_type: 'device_code', code, client_id, client_secret }));
  expect(await poll()).toMatchObject({ sub_error: 20411 });
  // No user code is sent, so the page picks the newest one, which is the code requested just
  // above.
  await post(DRIVE_AUTH_PATHS.page, { choice: 'scan' });
  expect(await poll()).toMatchObject({ sub_error: 20412 });
  await post(DRIVE_AUTH_PATHS.page, { choice: 'confirm', account: sub });
  const { access_token } = await poll();
  // The token was handed out by the poll before, so the code now counts as used.
  expect(await poll()).toMatchObject({ sub_error: 20407 });
  return (path: string, method = 'GET', body?: string, headers = {}) =>
    send(path, { method, body, headers: { Authorization: `Bearer ${access_token}`, ...headers } });
}

const uploadRequest = (fileName: string, size: number) => JSON.stringify({ fileName, parentFolder: ['root'], size });

test('a file exists once its last range has arrived, and only for its owner', async () => {
  const drive = await authorize();
  const { uploadUrl = '' } = await json(drive(DRIVE_UPLOAD_PATH, 'POST', uploadRequest('a.txt', 6)));
  // Each range holds three bytes: start 3 covers offsets 3 to 5 of 6.
  const put = (start: number, text: string) =>
    drive(uploadUrl, 'PUT', text, { 'Content-Range': driveContentRange(start, start + 2, 6) });
  const stored = cloud().drives.of(ACCOUNTS[0].uid);
  // Nothing has arrived yet, so a range starting at 3 would leave a gap and is refused.
  expect((await put(3, 'def')).status).toBe(416);
  expect((await put(0, 'abc')).status).toBe(202);
  expect(stored.find('a.txt')).toBeUndefined();
  cloud().control.drive.nextRangeFaults = ['lost-reply'];
  await expect(put(3, 'def')).rejects.toThrow('fetch failed');
  // The range was stored although its reply was lost, so sending it again returns the finished
  // file instead of an error.
  const { id = '' } = await json(put(3, 'def'));
  expect(await readFile(stored.contentFile(id), 'utf8')).toBe('abcdef');

  const content = `${DRIVE_FILES_PATH}/${id}?form=content`;
  expect(await (await drive(content)).text()).toBe('abcdef');
  // Three of the six bytes arrive before the connection closes, short of the announced length, so
  // reading the body fails.
  cloud().control.drive.nextContentFaults = ['cut'];
  await expect((await drive(content)).text()).rejects.toThrow('terminated');
  expect((await (await authorize(ACCOUNTS[1]))(content)).status).toBe(404);
  expect((await send(content)).status).toBe(401);
  expect((await drive(DRIVE_UPLOAD_PATH, 'POST', uploadRequest('a.txt', 1))).status).toBe(409);
  // 2 ** 40 bytes is 1 TiB, far above the initial capacity of 5 GiB, so the session is refused
  // before any data is sent.
  expect(await (await drive(DRIVE_UPLOAD_PATH, 'POST', uploadRequest('b.txt', 2 ** 40))).text()).toContain(
    String(DRIVE_SPACE_FULL_CODE),
  );
});

test('a listing is filtered and paged, and a quote must be escaped', async () => {
  const drive = await authorize();
  const stored = cloud().drives.of(ACCOUNTS[0].uid);
  const { id } = stored.addFolder('listed');
  for (const name of ["it's 1.md", "it's 2.txt", "it's 3.png", 'other.md']) stored.addFile(name, '', id);
  const list = (keyword: string, cursor = '') => {
    // The type clause drops the PNG and the name clause drops other.md, which leaves two matches
    // for two pages of one.
    const queryParam = `recycled=false and parentFolder='${id}' and mimeType in ('text/plain','text/markdown') and fileName contains '${keyword}'`;
    return drive(`${DRIVE_FILES_PATH}?${new URLSearchParams({ queryParam, pageSize: '1', cursor })}`);
  };
  expect(await json(list("it\\'s"))).toMatchObject({ files: [{ fileName: "it's 1.md" }], nextCursor: '1' });
  // toEqual ignores undefined but no other extra property, so this also proves that the last page
  // has no cursor.
  expect(await json(list("it\\'s", '1'))).toEqual({ files: [expect.objectContaining({ fileName: "it's 2.txt" })] });
  // The bare quote ends the literal after "it", and the leftover text doesn't fit the grammar.
  expect((await list("it's")).status).toBe(400);
});
