import type { Readable, Writable } from 'node:stream';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import { log } from './log.ts';

/** Hands over each frame in order; a damaged one costs only itself. */
export function readFrames(input: Readable, onFrame: (frame: unknown) => void): void {
  const decoder = new FrameDecoder();
  input.on('data', (chunk: Buffer) => decoder.read(chunk, onFrame, ({ message }) => log(`bad frame: ${message}`)));
}

export type Send = (frame: unknown) => void;

export function frameWriter(output: Writable): Send {
  return (frame) => void output.write(encodeFrame(frame));
}
