import type { Readable, Writable } from 'node:stream';
import { encodeFrame, FrameCodecError, FrameDecoder } from '#shared/frame-codec';
import { log } from './log.ts';

/** Hands over each frame in order; a damaged one costs only itself. */
export function readFrames(input: Readable, onFrame: (frame: unknown) => void): void {
  const decoder = new FrameDecoder();
  const feed = (chunk: Buffer): void => {
    try {
      decoder.feed(chunk).forEach(onFrame);
    } catch (error) {
      if (!(error instanceof FrameCodecError)) throw error;
      log(`bad frame: ${error.message}`);
      error.values.forEach(onFrame);
      feed(Buffer.alloc(0));
    }
  };
  input.on('data', feed);
}

export type Send = (frame: unknown) => void;

export function frameWriter(output: Writable): Send {
  return (frame) => void output.write(encodeFrame(frame));
}
