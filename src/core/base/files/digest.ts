/*
 * Hashes content chunk by chunk as it arrives, so that a large file is never in memory as a whole.
 * A read error rejects.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

/** Returns hexadecimal text, as `sha256OfFile` does. */
export async function digestOf(algorithm: string, content: AsyncIterable<Buffer>): Promise<string> {
  const hash = createHash(algorithm);
  for await (const chunk of content) hash.update(chunk);
  return hash.digest('hex');
}

export function sha256OfFile(path: string): Promise<string> {
  return digestOf('sha256', createReadStream(path));
}
