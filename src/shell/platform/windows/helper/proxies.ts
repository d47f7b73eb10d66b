import { writeSync } from 'node:fs';
import { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { errorMessage } from '#shared/lib/errors';
import { runProxyScript } from '../native/proxy-script.ts';
import type { ProxyAnswer, ProxyQuestion } from './protocol.ts';

/** Reads requests from standard input, one a line, and exits when it closes. */
export function answerProxies(): void {
  const answer = async ({ id, script, url }: ProxyQuestion): Promise<ProxyAnswer> => {
    try {
      return { id, proxy: await runProxyScript(script, url) };
    } catch (error) {
      return { id, error: errorMessage(error) };
    }
  };
  createInterface({ input: new Socket({ fd: 0 }) })
    .on('line', async (line) => {
      writeSync(1, `${JSON.stringify(await answer(JSON.parse(line) as ProxyQuestion))}\n`);
    })
    // An exit would wait until Windows gives up on an unreachable script.
    .on('close', () => process.kill(process.pid));
}
