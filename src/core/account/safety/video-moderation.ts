/*
 * Decides whether a local video is acceptable, sending it whole if it is short or can't be split
 * and otherwise as segments cut into a temporary folder. The path is probe, plan, then three
 * workers that each cut, upload and judge one segment at a time. Workers share a counter and two
 * flags, so a rejection or the end of the budget stops all of them from taking more. Failures lean
 * towards acceptance: a segment that can't be checked is skipped, and only an actual rejection
 * rejects the video.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join, parse } from 'node:path';
import type { Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { cutVideoSegment, probeVideo } from './video-file.ts';
import {
  type SegmentPlan,
  VIDEO_MODERATION_MAX_SECONDS,
  VIDEO_SEGMENT_MAX_COUNT,
  type VideoRange,
  planSegments,
} from './video-plan.ts';

export type FileVerdict = 'accept' | 'reject';

export interface LocalVideo {
  localPath: string;
  name: string;
  /** URL of the whole video, if it has already been uploaded. */
  urlForShortVideo?: string;
  /** No new segment is started after this much time. */
  budgetMs: number;
}

export interface VideoModerationDeps {
  log: Pick<Log, 'info' | 'warn'>;
  /** Uploads a file for the service to download. Returns its URL, or undefined on failure. */
  uploadOne(path: string): Promise<string | undefined>;
  moderateOne(video: { url: string; name: string }): Promise<FileVerdict>;
}

const VIDEO_MODERATION_CONCURRENCY = 3;

/** Moderates a local video segment by segment. Never throws: a video that can't be checked is accepted. */
export async function moderateLocalVideo(video: LocalVideo, deps: VideoModerationDeps): Promise<FileVerdict> {
  const { localPath, name, budgetMs } = video;
  const { log } = deps;
  const tag = `[risk-control] video name=${name}`;
  // Set before the probe, so time spent on probing and planning also uses up the budget.
  const deadline = Date.now() + budgetMs;
  try {
    // The handler returns nothing, so a failed probe leaves `probe` undefined and the whole video
    // is sent instead.
    const probe = await probeVideo(localPath).catch((error: unknown) => {
      log.warn(`${tag} 视频探测失败（回退单段兜底）: ${errorMessage(error)}`);
    });
    if (!probe) return await moderateWhole(video, deps, 'probe 失败');
    const { durationSec, keyframes } = probe;
    if (durationSec <= VIDEO_MODERATION_MAX_SECONDS) return await moderateWhole(video, deps, '时长未超 5s');
    const plan = planSegments(durationSec, keyframes, VIDEO_SEGMENT_MAX_COUNT);
    // Happens if the probe found no keyframe within the duration, as no segment could then start
    // anywhere.
    if (plan.segments.length === 0) {
      log.warn(`${tag} 无可行分段（${durationSec.toFixed(1)}s）→ 单段兜底`);
      return await moderateWhole(video, deps, '无可行分段');
    }
    warnOfGaps(plan, tag, log);
    log.info(
      `${tag} 分段送审：${durationSec.toFixed(1)}s → ${plan.segments.length} 段` +
        `（并发 ${VIDEO_MODERATION_CONCURRENCY}，预算 ${budgetMs}ms）`,
    );
    // The random name keeps simultaneous checks from sharing a folder and deleting each other's
    // segments.
    const folder = join(tmpdir(), `zarn-video-risk-${randomUUID()}`);
    try {
      await mkdir(folder, { mode: 0o700 });
      // `await` holds back the `finally` block until the workers are done; otherwise the folder
      // would vanish while they still use it.
      return await runSegmentWorkers(video, deps, plan.segments, folder, deadline);
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    }
  } catch (error) {
    log.warn(`${tag} 视频审核编排异常（result=ACCEPT via=failopen）: ${errorMessage(error)}`);
    return 'accept';
  }
}

async function moderateWhole(
  { localPath, name, urlForShortVideo }: LocalVideo,
  { log, uploadOne, moderateOne }: VideoModerationDeps,
  reason: string,
): Promise<FileVerdict> {
  // A blank URL counts as none and leads to an upload. An upload error is treated like a missing
  // URL, while an error from `moderateOne` reaches the catch in `moderateLocalVideo`.
  const url = urlForShortVideo?.trim() || (await uploadOne(localPath).catch(() => undefined));
  if (url) return moderateOne({ url, name });
  log.warn(`[risk-control] video name=${name} 单段兜底无 URL（${reason}，上传失败）→ result=ACCEPT via=failopen`);
  return 'accept';
}

/** Checks segments in order with limited concurrency, and stops at the first rejection. */
async function runSegmentWorkers(
  { localPath, name, budgetMs }: LocalVideo,
  { log, uploadOne, moderateOne }: VideoModerationDeps,
  segments: readonly VideoRange[],
  folder: string,
  deadline: number,
): Promise<FileVerdict> {
  const tag = `[risk-control] video name=${name}`;
  let taken = 0;
  let isRejected = false;
  let isExpired = false;

  const moderateSegment = async (index: number, segment: VideoRange) => {
    const path = await cutVideoSegment(localPath, join(folder, `seg-${index}`), segment);
    // Another worker may have rejected the video during the cut, which makes the upload pointless.
    // The same check follows the upload.
    if (isRejected) return;
    const url = await uploadOne(path);
    if (isRejected) return;
    if (!url) return log.warn(`${tag} 段 ${index} 上传失败（fail-open 跳过该段）`);
    // Names count from 1 but log lines from 0: segment 0 of `clip.mp4` is sent as `clip-1.webm` if
    // it was cut to WebM.
    const verdict = await moderateOne({ url, name: `${parse(name).name}-${index + 1}${extname(path)}` });
    if (verdict === 'accept') return;
    isRejected = true;
    const range = `${segment.start.toFixed(1)}-${segment.end.toFixed(1)}s`;
    log.info(`${tag} 段 ${index}（${range}）result=REJECT via=api → 短路判非法`);
  };

  const work = async () => {
    while (!isRejected && taken < segments.length) {
      // Evaluated only while a segment is waiting, so a run whose last segment merely finishes
      // late isn't reported as expired. Segments already under way are not interrupted.
      isExpired = Date.now() >= deadline;
      if (isExpired) return;
      // No `await` separates the length check from this increment, so two workers can't take the
      // same segment.
      const index = taken++;
      try {
        await moderateSegment(index, segments[index]!);
      } catch (error) {
        // Catching here keeps the worker going with the next segment after a failed cut, upload or
        // check.
        log.warn(`${tag} 段 ${index} 处理失败（fail-open 跳过）: ${errorMessage(error)}`);
      }
    }
  };
  // Waits for every worker even after a rejection, so nothing is still writing when the folder is
  // removed. With fewer than three segments the surplus workers end at once.
  await Promise.all(Array.from({ length: VIDEO_MODERATION_CONCURRENCY }, work));
  // Tested before expiry because a rejection stands even if time ran out for the other segments.
  if (isRejected) return 'reject';
  if (isExpired) log.warn(`${tag} result=ACCEPT via=failopen（预算 ${budgetMs}ms 耗尽，未审段放行）`);
  return 'accept';
}

/**
 * Gaps are only logged and don't affect the verdict. A gap from 8 to 50 appears as `8.0-50.0`.
 */
function warnOfGaps({ gaps, truncated }: SegmentPlan, tag: string, log: VideoModerationDeps['log']): void {
  if (gaps.length === 0 && !truncated) return;
  const ranges = gaps.map(({ start, end }) => `${start.toFixed(1)}-${end.toFixed(1)}`).join(',') || '-';
  log.warn(`${tag} 分段覆盖不完整：gaps=${ranges} truncated=${truncated}`);
}
