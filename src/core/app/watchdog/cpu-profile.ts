/*
 * Turns a CPU profile into the few stacks seen most often during a stall. The stall is taken to be
 * the end of the profile, so its window is measured back from there; each sample inside it is
 * expanded to a short stack through a child-to-parent map, and equal stacks are counted together.
 * Times inside the profile are in microseconds, while the stall length and the summary use
 * milliseconds.
 */
import type { Profiler } from 'node:inspector';
import { basename } from 'node:path';

export interface CpuProfileSummary {
  /** The number of samples within the stall. */
  windowSamples: number;
  profileMs: number;
  /** The most frequent stacks. */
  top: { frames: string; samples: number; pct: number }[];
}

const FRAMES = 3;

/** Summarizes the last `blockedMs` of a profile, grouping samples by their innermost frames. */
export function summarizeCpuProfile(profile: Profiler.Profile, blockedMs: number, maxStacks = 5): CpuProfileSummary {
  const { nodes, samples = [], timeDeltas = [], startTime, endTime } = profile;
  const nodeById = new Map(nodes.map((node) => [node.id, node]));
  const parents = new Map(nodes.flatMap((node) => (node.children ?? []).map((child) => [child, node.id] as const)));
  const length = Math.max(0, timeDeltas.length > 0 ? timeDeltas.reduce((a, b) => a + b) : endTime - startTime);
  // For a profile of 400,000 microseconds and a 200 ms stall, the window starts at 200,000. A zero
  // or non-finite stall puts the start at the very end.
  const windowStart = Math.max(0, length - (blockedMs > 0 && Number.isFinite(blockedMs) ? blockedMs * 1000 : 0));

  function stackOf(sample: number): string {
    const frames: string[] = [];
    for (let id: number | undefined = sample; id !== undefined && frames.length < FRAMES; id = parents.get(id)) {
      const node = nodeById.get(id);
      if (node) frames.push(describeFrame(node.callFrame));
    }
    return frames.join(' <- ') || '(unknown)';
  }

  const counts = new Map<string, number>();
  let windowSamples = 0;
  let elapsed = 0;
  for (const [index, sample] of samples.entries()) {
    // Without time deltas this stays 0, so samples count only if the window covers the whole
    // profile.
    elapsed += timeDeltas[index] ?? 0;
    if (elapsed < windowStart) continue;
    windowSamples += 1;
    const stack = stackOf(sample);
    counts.set(stack, (counts.get(stack) ?? 0) + 1);
  }
  // Two of three samples give 667 / 10 = 66.7. With no samples the list is empty, so nothing is
  // divided by zero.
  const top = [...counts]
    .toSorted(([, a], [, b]) => b - a)
    .slice(0, maxStacks)
    .map(([frames, count]) => ({ frames, samples: count, pct: Math.round((count * 1000) / windowSamples) / 10 }));
  return { windowSamples, profileMs: Math.round(length / 1000), top };
}

/** Formats a frame, e.g. "parse (main.js:120)". */
function describeFrame({ functionName, url, lineNumber }: Profiler.Profile['nodes'][number]['callFrame']): string {
  const name = functionName || '(anonymous)';
  // The profiler's line numbers are zero-based.
  return url ? `${name} (${basename(url)}:${lineNumber + 1})` : name;
}
