/*
 * Reads a video's duration and keyframe times, and copies a time range of it into a new file. Both
 * operations run inside `withVideo`, which opens the input and disposes of it whether the work
 * succeeds or fails. A file without a video track is an error in both.
 */
import type * as Mediabunny from 'mediabunny';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import type { VideoRange } from './video-plan.ts';

export interface VideoProbe {
  durationSec: number;
  /** Timestamps of up to `KEYFRAME_SCAN_CAP` keyframes, in seconds. */
  keyframes: number[];
}

/**
 * Bounds the scan of long videos; keyframes past this number are not reported.
 */
const KEYFRAME_SCAN_CAP = 5_000;
const VIDEO_SEGMENT_CUT_TIMEOUT_MS = 10_000;
const NO_VIDEO_TRACK = '无视频轨';
const WEBM_CODECS = ['vp8', 'vp9', 'av1'];

export function probeVideo(path: string): Promise<VideoProbe> {
  return withVideo(path, async (input, { EncodedPacketSink }) => {
    const [durationSec, track] = await Promise.all([input.computeDuration(), input.getPrimaryVideoTrack()]);
    if (!track) throw new Error(NO_VIDEO_TRACK);
    const sink = new EncodedPacketSink(track);
    const keyframes: number[] = [];
    // Only timestamps are needed, so `metadataOnly` avoids loading the packet data.
    let packet = await sink.getFirstKeyPacket({ metadataOnly: true });
    while (packet && keyframes.length < KEYFRAME_SCAN_CAP) {
      keyframes.push(packet.timestamp);
      packet = await sink.getNextKeyPacket(packet, { metadataOnly: true });
    }
    return { durationSec, keyframes };
  });
}

/** Copies a segment of the video into its own file and returns that file's path. */
export function cutVideoSegment(inputPath: string, outPathBase: string, { start, end }: VideoRange): Promise<string> {
  return withVideo(inputPath, async (input, media) => {
    const track = await input.getPrimaryVideoTrack();
    if (!track) throw new Error(NO_VIDEO_TRACK);
    // The container follows from the codec, not from the input's extension: a VP9 track in an
    // `.mp4` goes to WebM. An unknown codec falls back to MP4.
    const isWebM = WEBM_CODECS.includes((await track.getCodec()) ?? '');
    const format = isWebM ? new media.WebMOutputFormat() : new media.Mp4OutputFormat();
    // The extension is known only now, which is why callers pass a base path and must use the
    // returned one.
    const path = outPathBase + format.fileExtension;
    const conversion = await media.Conversion.init({
      input,
      output: new media.Output({ format, target: new media.FilePathTarget(path) }),
      trim: { start, end },
      copy: { mode: 'forced', boundaryPolicy: 'shrink', shiftTolerance: Infinity },
      showWarnings: false,
    });
    // Audio tracks that the container doesn't support may be dropped, but the video track is required.
    if (!conversion.isValid || !conversion.utilizedTracks.includes(track)) {
      // Lists the dropped tracks with their reasons, as `type:reason`, so the log shows why the
      // copy was impossible.
      const reasons = conversion.discardedTracks.map((discarded) => `${discarded.track.type}:${discarded.reason}`);
      throw new Error(`视频轨无法 copy 进输出容器（${reasons.join(',') || 'unknown'}）`);
    }
    try {
      await withTimeout(conversion.execute(), VIDEO_SEGMENT_CUT_TIMEOUT_MS, throwTimeout('cut 超时'));
    } finally {
      // The timeout only stops the waiting, so a conversion still running must be cancelled or it
      // would go on writing the file. An error from cancelling is swallowed to keep the timeout
      // error.
      if (conversion.state === 'executing') await conversion.cancel().catch(() => undefined);
    }
    return path;
  });
}

/** Loads the media library on first use to keep it out of startup. */
async function withVideo<T>(
  path: string,
  work: (input: Mediabunny.Input, media: typeof Mediabunny) => Promise<T>,
): Promise<T> {
  const media = await import('mediabunny');
  const input = new media.Input({ source: new media.FilePathSource(path), formats: media.ALL_FORMATS });
  try {
    // Without `await`, the input would be disposed of while the work is still reading from it.
    return await work(input, media);
  } finally {
    input.dispose();
  }
}
