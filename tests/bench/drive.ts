/*
 * Times 1 GB transfers through the application and through a bare HTTP client against the same
 * development cloud, then measures the longest frame while a large drive listing scrolls. One
 * application window serves both parts: `measureDrive` opens it, waits for the agent, runs the
 * transfers, then the scrolling, and closes it. Every result is a row pairing the application's
 * figures with floors that show what the same work costs without the part under test. Page work
 * goes in as script strings, so constants such as `LISTED` are expressions evaluated in the page,
 * not here.
 */
import { createReadStream, createWriteStream, readFileSync } from 'node:fs';
import { rm, truncate, writeFile } from 'node:fs/promises';
import { type IncomingMessage, type RequestOptions, request } from 'node:http';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { json } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { DRIVE_AUTH_PATHS, DRIVE_FILES_PATH, DRIVE_UPLOAD_PATH, driveContentRange } from '#shared/drive/protocol';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import type { TestComputer } from '../support/application.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 3;
const SIZE = 1024 ** 3;
const ENTRIES = 10_000;
const PAGE = `document.querySelector('[data-testid="files-page"]')`;
/**
 * One row is subtracted from the table's `aria-rowcount`. Without a table the result is NaN, and
 * NaN > 0 is false, so a wait on `LISTED > 0` goes on until rows appear.
 */
const LISTED = `(Number(${PAGE}?.querySelector('table')?.ariaRowCount) - 1)`;

type Page = Awaited<ReturnType<typeof openApplication>>['page'];

/** Both sides use the development cloud's plain HTTP port. */
export async function measureDrive(computer: TestComputer): Promise<Row[]> {
  const origin = new URL(computer.development.cloud.drivePage).origin;
  const { page, close } = await openApplication(computer, { ZARN_DRIVE_BASE_URL: origin });
  await page.timeWhen(AGENT_IS_READY);
  // Array elements are evaluated in order, so the transfers finish before the scrolling part adds
  // its thousands of files to the drive.
  const rows = [...(await measureTransfers(computer, page, origin)), await measureScrolling(computer, page)];
  await close();
  return rows;
}

async function measureTransfers(computer: TestComputer, page: Page, origin: string): Promise<Row[]> {
  const path = join(computer.dir, 'gigabyte.bin');
  await writeFile(path, '');
  // Extends the empty file to its full size with zeros, so no gigabyte has to be built in memory
  // or written from here.
  await truncate(path, SIZE);
  const plain = await plainClient(computer, origin);
  // Runs one operation in the page and rethrows its failure here, so a transfer that fails quickly
  // ends the benchmark instead of passing as a fast one.
  async function call(operation: string, input: object) {
    const result = await page.evaluate<Record<string, string>>(
      `zarn.cloudFiles.${operation}(${JSON.stringify(input)})`,
    );
    if (!result.ok) throw new Error(result.error);
    return result;
  }
  // Made before the baseline is read, so memory that this first call leaves in use counts in
  // `before` and not as growth.
  await call('space', {});
  // Linux reports VmRSS in kB, so 204800 becomes 200 MB.
  const memory = () => Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${computer.pid}/status`, 'utf8'))?.[1]) / 1024;
  const before = memory();
  // Starting at the baseline keeps the growth from going below zero. Peaks shorter than the 50 ms
  // between samples can be missed.
  let peak = before;
  const sampler = setInterval(() => (peak = Math.max(peak, memory())), 50);
  const times = { up: [] as number[], plainUp: [] as number[], down: [] as number[], plainDown: [] as number[] };
  async function timed<T>(into: number[], work: () => Promise<T>): Promise<T> {
    const start = performance.now();
    return work().finally(() => into.push(performance.now() - start));
  }
  for (let run = 0; run < RUNS; run += 1) {
    // The upload is awaited inside the argument, so only it is timed. Its file is removed at once
    // and plays no part in the downloads.
    await call('remove', { id: await timed(times.plainUp, () => plain.upload(path)) });
    // This file is the source of both downloads below, so they fetch the same content, and it is
    // removed only after them.
    const { fileId: id = '' } = await timed(times.up, () =>
      call('upload', { path, parentId: 'root', transferId: 'up' }),
    );
    await timed(times.plainDown, () => plain.download(id, `${path}.copy`));
    await rm(`${path}.copy`);
    // Deletes the copy at the path the application reports, outside the timer, so copies don't
    // pile up over the runs.
    await rm(
      (await timed(times.down, () => call('download', { id, name: 'a.bin', size: SIZE, transferId: 'down' }))).path!,
    );
    await call('remove', { id });
  }
  clearInterval(sampler);
  const common = { unit: 'ms', floor: 'a plain stream', aim: { timesFloor: 1.3 } } as const;
  return [
    { ...common, what: 'Uploading 1 GB', figures: times.up, floors: times.plainUp },
    { ...common, what: 'Downloading 1 GB', figures: times.down, floors: times.plainDown },
    {
      what: "The core's growth meanwhile",
      unit: 'MB',
      figures: [peak - before],
      floor: 'its size before',
      floors: [before],
      aim: { figure: 100 },
    },
  ];
}

/**
 * Resolves as soon as the response headers arrive, with the body still unread, so callers must
 * consume it. A stream body ends the request when it runs out; a string or no body ends it right
 * away.
 */
function send(url: string, options: RequestOptions, body?: Readable | string): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const outgoing = request(url, options, resolve).on('error', reject);
    if (typeof body === 'object') body.pipe(outgoing);
    else outgoing.end(body);
  });
}

/**
 * Signs in with the device code flow, playing both the device and the user. The order matters: the
 * code is requested first, the page then receives the scan and the confirmation one after the
 * other, and only then is the code exchanged for the token that both methods send.
 */
async function plainClient({ development: { cloud } }: TestComputer, origin: string) {
  const fields = async (response: Promise<IncomingMessage>) => (await json(await response)) as Record<string, string>;
  const post = (path: string, form: Record<string, string>) =>
    fetch(origin + path, { method: 'POST', body: new URLSearchParams(form) });
  const { CLOUD_DRIVE_CLIENT_ID: client_id = '', CLOUD_DRIVE_CLIENT_SECRET: client_secret = '' } = cloud.driveEnv;
  const { device_code: code } = (await (await post(DRIVE_AUTH_PATHS.deviceCode, { client_id })).json()) as {
    device_code: string;
  };
  for (const choice of ['scan', 'confirm']) await post(DRIVE_AUTH_PATHS.page, { choice });
  const granted = await post(DRIVE_AUTH_PATHS.token, { grant_type: 'device_code', code, client_id, client_secret });
  const headers = { authorization: `Bearer ${((await granted.json()) as { access_token: string }).access_token}` };
  return {
    async upload(path: string) {
      const file = JSON.stringify({ fileName: 'plain.bin', parentFolder: ['root'], size: SIZE });
      const { uploadUrl = '' } = await fields(send(origin + DRIVE_UPLOAD_PATH, { method: 'POST', headers }, file));
      // The last byte position is inclusive, hence `SIZE - 1`: 1073741823 for 1073741824 bytes.
      // Without an explicit length, Node would send the piped body in chunked encoding.
      const range = { 'content-range': driveContentRange(0, SIZE - 1, SIZE), 'content-length': SIZE };
      return (
        await fields(send(uploadUrl, { method: 'PUT', headers: { ...headers, ...range } }, createReadStream(path)))
      ).id;
    },
    async download(id: string, path: string) {
      // Node's `request` doesn't follow redirects, so the location is read here and fetched
      // separately. The redirect's own body is drained because nothing else reads it.
      const redirect = (await send(`${origin}${DRIVE_FILES_PATH}/${id}?form=content`, { headers })).resume();
      // Settles once the file is fully written, so the timed download includes the disk, not just
      // the network.
      await pipeline(await send(redirect.headers.location!, {}), createWriteStream(path));
    },
  };
}

async function measureScrolling(computer: TestComputer, page: Page): Promise<Row> {
  const drive = computer.development.cloud.drives.of(ACCOUNTS[0].uid);
  // Added directly to the cloud's drive object before the files page is opened, so no upload is
  // involved.
  for (let number = 0; number < ENTRIES; number += 1) drive.addFile(`文件 ${number}.txt`, '');
  await page.evaluate(`location.hash = '#/files'`);
  await page.timeWhen(`${LISTED} > 0`);
  // Even frames scroll down 400 px and odd ones back up, so the view stays near the top for 150
  // frames and the floor covers scrolling without travelling through the list.
  const floors = [await page.evaluate<number>(scroll('frame < 150', 'frame % 2 ? -400 : 400'))];
  // Includes loading all pages.
  const figures = [await page.evaluate<number>(scroll(`${LISTED} < ${ENTRIES} && frame < ${ENTRIES}`, '1200'))];
  // The loading loop also stops after 10,000 frames. This tells that cutoff from a complete
  // listing, whose frames are the ones worth reporting.
  if ((await page.evaluate<number>(LISTED)) < ENTRIES) throw new Error('The folder stopped loading');
  // With everything loaded, scrolls up by as much as 150 × 400 = 60,000 px and then back down. The
  // row keeps the worst of the three passes.
  for (const step of ['-400', '400']) figures.push(await page.evaluate<number>(scroll('frame < 150', step)));
  await page.evaluate(`location.hash = '#/'`);
  const what = 'Scrolling 10,000 drive entries: longest frame';
  return { what, unit: 'ms', figures: [Math.max(...figures)], floor: 'with one page', floors, aim: { figure: 50 } };
}

/**
 * Builds a page script that scrolls one step per frame while `condition` holds; both arguments are
 * page code and may use `frame`. The recorder's `var` is local to this async function, so each
 * pass starts from 0. A wheel event dispatched by script doesn't scroll, so `scrollTop` does the
 * moving.
 */
const scroll = (condition: string, step: string) => `(async () => {
  ${RECORD_FRAMES}
  for (let frame = 0; ${condition}; frame++) {
    ${PAGE}.dispatchEvent(new WheelEvent('wheel'));
    ${PAGE}.scrollTop += ${step};
    await new Promise(requestAnimationFrame);
  }
  return longestFrame;
})()`;
