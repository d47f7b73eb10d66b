/*
 * Feeds encoded and hand-built frames to the decoder and compares the values, the error messages
 * and the bytes left pending. The same stream is read whole and in one-byte chunks, since where a
 * chunk ends must not change the result.
 */
import { expect, test } from 'vitest';
import { encodeFrame, FRAME_MAX_BYTES, FrameDecoder } from './frame-codec.ts';

const VALUES = [{ text: '你好，世界' }, 42, null, 'end'];

/**
 * Takes the body as text, so it can hold what `encodeFrame` never writes, such as three spaces.
 */
function rawFrame(body: string): Buffer {
  const header = Buffer.alloc(4);
  header.writeUInt32LE(Buffer.byteLength(body));
  return Buffer.concat([header, Buffer.from(body)]);
}

function readAll(decoder: FrameDecoder, chunks: Buffer[]) {
  const values: unknown[] = [];
  const errors: string[] = [];
  for (const chunk of chunks)
    decoder.read(
      chunk,
      (value) => values.push(value),
      ({ message }) => errors.push(message),
    );
  return { values, errors, pending: decoder.pendingBytes() };
}

/**
 * Splits headers and bodies alike, so the rest of an oversized body arrives after its error and
 * has to be skipped chunk by chunk.
 */
const bytesOf = (stream: Buffer) => [...stream].map((byte) => Buffer.from([byte]));

test.each([
  ['a body that is not JSON', rawFrame('   '), '帧负载非合法 JSON（len=3）'],
  ['an oversized body', rawFrame('x'.repeat(101)), '帧负载超长: 101 > 100'],
])('decodes the valid frames around %s, in one chunk and byte by byte', (_name, bad, message) => {
  const stream = Buffer.concat([...VALUES.map(encodeFrame), bad, ...VALUES.map(encodeFrame)]);
  const expected = { values: [...VALUES, ...VALUES], errors: [message], pending: 0 };
  expect(readAll(new FrameDecoder(100), [stream])).toEqual(expected);
  expect(readAll(new FrameDecoder(100), bytesOf(stream))).toEqual(expected);
});

test('a zero-length frame is an error and leaves the decoder usable', () => {
  const decoder = new FrameDecoder();
  expect(readAll(decoder, [Buffer.alloc(4)])).toEqual({ values: [], errors: ['帧长度为 0（协议错误）'], pending: 0 });
  // The zero length discards whatever was buffered, so this frame comes in a later chunk.
  expect(decoder.feed(encodeFrame('next'))).toEqual(['next']);
});

test('buffers a partial frame until the rest arrives', () => {
  const decoder = new FrameDecoder();
  const frame = encodeFrame(VALUES[0]);
  expect(decoder.feed(Buffer.concat([frame, frame, frame.subarray(0, 9)]))).toEqual([VALUES[0], VALUES[0]]);
  // The header has already been taken from the buffer but still counts: 4 bytes plus 5 of the
  // body.
  expect(decoder.pendingBytes()).toBe(9);
  expect(decoder.feed(frame.subarray(9))).toEqual([VALUES[0]]);
});

test('accepts a body at the size limit and rejects a larger one', () => {
  // The JSON quotes count too: 98 + 2 is exactly 100.
  expect(new FrameDecoder(100).feed(encodeFrame('x'.repeat(98)))).toEqual(['x'.repeat(98)]);
  // With its two quotes, this text is one byte over the limit.
  expect(() => encodeFrame('x'.repeat(FRAME_MAX_BYTES - 1))).toThrow('帧负载超长');
  expect(() => encodeFrame(undefined)).toThrow('帧负载为空');
});
