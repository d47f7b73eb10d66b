/** Times in seconds. */
export interface VideoRange {
  start: number;
  end: number;
}

export interface SegmentPlan {
  /** In time order. Adjacent segments may overlap. */
  segments: VideoRange[];
  /** Ranges that no segment covers. */
  gaps: VideoRange[];
  /** Whether the segment limit was reached before the end of the video. */
  truncated: boolean;
}

/** The longest video that the service accepts in one request. */
export const VIDEO_MODERATION_MAX_SECONDS = 5;
const VIDEO_SEGMENT_TARGET_SECONDS = 4;
const VIDEO_SEGMENT_MIN_TAIL_SECONDS = 1;
export const VIDEO_SEGMENT_MAX_COUNT = 60;
const EPS = 0.05;

/** Splits a video into segments that start on keyframes, so that they can be cut without re-encoding. */
export function planSegments(durationSec: number, keyframes: readonly number[], maxSegments: number): SegmentPlan {
  const plan: SegmentPlan = { segments: [], gaps: [], truncated: false };
  const { segments, gaps } = plan;
  const whole = { start: 0, end: durationSec };
  if (!(durationSec > 0)) return plan;
  if (durationSec <= VIDEO_SEGMENT_TARGET_SECONDS + VIDEO_SEGMENT_MIN_TAIL_SECONDS) {
    return { ...plan, segments: [whole] };
  }
  const times = keyframes.filter((time) => time >= 0 && time < durationSec).sort((a, b) => a - b);
  const first = times[0];
  if (first === undefined) return { ...plan, gaps: [whole] };
  if (first > EPS) gaps.push({ start: 0, end: first });

  let cursor = first > EPS ? first : 0;
  while (cursor < durationSec - EPS) {
    if (segments.length >= maxSegments) {
      gaps.push({ start: cursor, end: durationSec });
      return { ...plan, truncated: true };
    }
    const end = Math.min(cursor + VIDEO_SEGMENT_TARGET_SECONDS, durationSec);
    segments.push({ start: cursor, end });
    if (end >= durationSec - EPS) break;

    const earliest = cursor + EPS;
    let next = times.findLast((time) => time > earliest && time <= end);
    if (next === undefined) {
      next = times.find((time) => time > end);
      gaps.push({ start: end, end: next ?? durationSec });
      if (next === undefined) break;
    }
    const isShortTail = durationSec - end < VIDEO_SEGMENT_MIN_TAIL_SECONDS;
    if (isShortTail && durationSec - next <= VIDEO_MODERATION_MAX_SECONDS - EPS) {
      segments.push({ start: next, end: durationSec });
      break;
    }
    cursor = next;
  }
  return plan;
}
