import type { Readable, Writable } from 'node:stream';

export type Fields = Record<string, unknown>;

/** Calls `receive` for each JSON value of a stream in which four bytes with its length precede each value. */
export async function readFrames(input: Readable, receive: (frame: Fields) => void): Promise<void> {
  let rest = Buffer.alloc(0);
  for await (const chunk of input) {
    rest = Buffer.concat([rest, chunk]);
    while (rest.length >= 4 && rest.length >= 4 + rest.readUInt32LE()) {
      const end = 4 + rest.readUInt32LE();
      const frame = JSON.parse(rest.toString('utf8', 4, end));
      rest = rest.subarray(end);
      receive(frame);
    }
  }
}

/** Writes a frame in pieces, which may split a character. */
export function writeFrame(output: Writable, frame: Fields): void {
  const body = Buffer.from(JSON.stringify(frame));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(body.length);
  const middle = Math.floor(body.length / 2);
  for (const piece of [length, body.subarray(0, middle), body.subarray(middle)]) output.write(piece);
}
