/*
 * Runs this computer's browser for a program under Wine and carries its DevTools traffic over a
 * local TCP connection. A connection opens with one line of JSON, the browser's arguments; what
 * follows goes unchanged to the browser's descriptor 3, and the output of descriptor 4 goes back.
 * The browser's exit ends the connection.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, type Socket, createServer } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import { createPlatform } from '#shell';
import { findBrowser } from '../../src/shell/browser/find-browser.ts';

/**
 * Splits `--user-data-dir=C:\data` into the flag with its `=` and the folder, as only the folder
 * is translated.
 */
const FOLDER_FLAG = /^(--(?:user-data|disk-cache)-dir=)(.*)$/;

export interface BrowserRelay {
  port: number;
  /** The browsers that are still running. */
  browsers: Set<ChildProcess>;
  close(): void;
}

/** Starts this computer's browser for each connection of `stubs/browser.cjs`, and joins the two DevTools pipes. */
export async function startBrowserRelay(toLinuxPath: (windowsPath: string) => string): Promise<BrowserRelay> {
  const program = findBrowser(createPlatform(), process.env);
  const browsers = new Set<ChildProcess>();

  function startBrowser(socket: Socket, args: string[]): void {
    const translated = args.map((arg) =>
      arg.replace(FOLDER_FLAG, (_, flag: string, folder: string) => flag + toLinuxPath(folder)),
    );
    // Chromium refuses to start as root with its sandbox.
    const browser = spawn(program, [...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), ...translated], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    browsers.add(browser);
    const [input, output] = [browser.stdio[3] as Writable, browser.stdio[4] as Readable];
    // A stream error without a listener would end the whole test process.
    for (const stream of [socket, input, output]) stream.on('error', () => undefined);
    socket.pipe(input);
    // The stand-in exits when the socket closes, which must not happen before the browser has exited.
    output.pipe(socket, { end: false });
    browser.on('exit', () => {
      browsers.delete(browser);
      socket.end();
    });
  }

  // Half-open, so that the browser's last output can still be sent after the other side has
  // finished writing.
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let received = Buffer.alloc(0);
    socket.on('data', function readArguments(chunk: Buffer) {
      received = Buffer.concat([received, chunk]);
      const end = received.indexOf('\n');
      if (end < 0) return;
      socket.off('data', readArguments).pause();
      // The chunk with the newline may already hold DevTools data. It is put back, so that the
      // pipe delivers it first.
      socket.unshift(received.subarray(end + 1));
      startBrowser(socket, JSON.parse(received.subarray(0, end).toString()) as string[]);
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    browsers,
    close() {
      for (const browser of browsers) browser.kill('SIGKILL');
      server.close();
    },
  };
}
