/*
 * Runs video moderation on real files in a temporary folder, with the upload and the verdict
 * replaced by local functions, and checks the segment planner with a table of cases. The fake
 * service reads what was uploaded and rejects it if it contains a given marker, so a test can tell
 * which parts of a video were really sent. The arrays of uploads, judged names and log lines are
 * filled by `moderate` and emptied before each test.
 */
import { mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { writeTestVideo } from '../testing/video.ts';
import { probeVideo } from './video-file.ts';
import { moderateLocalVideo } from './video-moderation.ts';
import { planSegments } from './video-plan.ts';

let dir: string;
let uploads: string[];
let judged: string[];
let lines: string[];

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'video-'));
  // Other tests may be moderating videos at the same time.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, dir);
  // Fresh arrays for each test, since calls to `moderate` within one test keep appending to them.
  [uploads, judged, lines] = [[], [], []];
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(dir, { recursive: true, force: true });
});

const writeVideo = (seconds: number) => writeTestVideo(join(dir, 'clip.mp4'), seconds);

/** Decides by the actual content of the uploaded file. */
function moderate(
  localPath: string,
  rejected?: string,
  options: { urlForShortVideo?: string; budgetMs?: number } = {},
) {
  // Contents are kept by URL at upload time because the segment files are deleted when moderation
  // ends.
  const contents = new Map<string, string>();
  const log = (line: string) => void lines.push(line);
  return moderateLocalVideo(
    { localPath, name: 'clip.mp4', budgetMs: 10_000, ...options },
    {
      log: { info: log, warn: log },
      async uploadOne(path) {
        const url = `https://files/${uploads.push(path)}`;
        contents.set(url, await readFile(path, 'latin1'));
        return url;
      },
      async moderateOne({ url, name }) {
        judged.push(name);
        return rejected && contents.get(url)?.includes(rejected) ? 'reject' : 'accept';
      },
    },
  );
}

test('checks a long video in short segments without gaps and removes the temporary files', async () => {
  const path = await writeVideo(11);
  expect(await probeVideo(path)).toMatchObject({ keyframes: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10] });
  expect(await moderate(path)).toBe('accept');
  // 11 seconds split into 0–4, 4–8 and 8–11. Sorting is needed because segments are judged
  // concurrently, and the extension is that of the cut file, not of `clip.mp4`.
  expect(judged.sort()).toEqual(['clip-1.webm', 'clip-2.webm', 'clip-3.webm']);
  // Each second's marker must cause a rejection in its own run, which fails if any second is
  // missing from the uploads.
  for (let second = 0; second < 11; second += 1) expect(await moderate(path, `<second ${second}>`)).toBe('reject');
  // `tmpdir()` is the stubbed folder here, so only folders made by this test can show up.
  expect((await readdir(tmpdir())).filter((name) => name.startsWith('zarn-video-risk-'))).toEqual([]);
});

test('sends a short video whole, using its URL if it has one', async () => {
  // Five seconds is exactly the limit, so the video still goes whole.
  const path = await writeVideo(5);
  expect(await moderate(path, undefined, { urlForShortVideo: 'https://files/known' })).toBe('accept');
  expect(uploads).toEqual([]);
  // Without a known URL the original file is uploaded, not a cut copy.
  expect(await moderate(path, '<second 4>')).toBe('reject');
  expect(uploads).toEqual([path]);
});

test('sends an unreadable video as is, and accepts the remaining segments when time runs out', async () => {
  const path = join(dir, 'broken.mp4');
  await writeFile(path, 'no video');
  // The probe fails on plain text, yet the file is still uploaded and judged by its content.
  expect(await moderate(path, 'no video')).toBe('reject');
  // With a budget of 0 the deadline has passed before the first segment, so the marker in second 0
  // is never seen.
  expect(await moderate(await writeVideo(11), '<second 0>', { budgetMs: 0 })).toBe('accept');
  expect(lines.at(-1)).toContain('预算 0ms 耗尽');
});

/**
 * Reaches past the tested durations; the planner drops keyframes at or after the end.
 */
const everySecond = Array.from({ length: 100 }, (_, second) => second);

// Columns are duration, keyframes, segment limit, expected segments, expected gaps and truncation.
// With keyframes 0.5 and 10 in 20 seconds, nothing can start before 0.5, the first segment ends at
// 4.5, the next starts at 10 and ends at 14, and the rest stays uncovered.
test.each([
  ['no segments for an empty video', 0, everySecond, 60, [], [], false],
  [
    'overlapping segments',
    9,
    everySecond,
    60,
    [
      [0, 4],
      [4, 8],
      [8, 9],
    ],
    [],
    false,
  ],
  [
    'a short tail merged with the preceding range',
    8.5,
    everySecond,
    60,
    [
      [0, 4],
      [4, 8],
      [8, 8.5],
    ],
    [],
    false,
  ],
  [
    'gaps between distant keyframes',
    20,
    [0.5, 10],
    60,
    [
      [0.5, 4.5],
      [10, 14],
    ],
    [
      [0, 0.5],
      [4.5, 10],
      [14, 20],
    ],
    false,
  ],
  ['no segments without keyframes', 20, [], 60, [], [[0, 20]], false],
  [
    'no more segments than the limit',
    50,
    everySecond,
    2,
    [
      [0, 4],
      [4, 8],
    ],
    [[8, 50]],
    true,
  ],
])('a plan has %s', (_case, duration, keyframes, max, segments, gaps, truncated) => {
  const plan = planSegments(duration, keyframes, max);
  const ranges = (list: { start: number; end: number }[]) => list.map(({ start, end }) => [start, end]);
  expect([ranges(plan.segments), ranges(plan.gaps), plan.truncated]).toEqual([segments, gaps, truncated]);
});
