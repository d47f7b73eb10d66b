import type { Readable, Writable } from 'node:stream';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import { log } from './log.ts';

/** Calls `onFrame` for each frame in order. Malformed frames are logged and skipped. */
export function readFrames(input: Readable, onFrame: (frame: unknown) => void): void {
  const decoder = new FrameDecoder();
  input.on('data', (chunk: Buffer) => decoder.read(chunk, onFrame, ({ message }) => log(`bad frame: ${message}`)));
}

export type Send = (frame: unknown) => void;

export function frameWriter(output: Writable): Send {
  return (frame) => void output.write(encodeFrame(frame));
}
