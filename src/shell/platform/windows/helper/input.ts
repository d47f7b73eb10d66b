import { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { MessageChannel, type MessagePort, Worker, receiveMessageOnPort, workerData } from 'node:worker_threads';
import { CLOSE, INPUT, postMessage } from '../native/message-window.ts';

const EXIT_TIMEOUT_MS = 2000;

/**
 * Reads standard input on a second thread, as the main thread only waits for Windows' messages. The window receives
 * `INPUT` for new lines, which the returned function takes, and `CLOSE` when the core has closed the input or died.
 */
export function readInput(window: number): () => string[] {
  const { port1, port2 } = new MessageChannel();
  new Worker(new URL(import.meta.url), { workerData: { port: port2, window }, transferList: [port2] });
  return () => {
    const lines: string[] = [];
    for (let next = receiveMessageOnPort(port1); next; next = receiveMessageOnPort(port1)) lines.push(next.message);
    return lines;
  };
}

/** The second thread. */
export async function forwardInput(): Promise<void> {
  const { port, window } = workerData as { port: MessagePort; window: number };
  for await (const line of createInterface({ input: new Socket({ fd: 0 }) })) {
    port.postMessage(line);
    postMessage(window, INPUT);
  }
  postMessage(window, CLOSE);
  // The main thread may be stuck in Windows' shell.
  setTimeout(() => process.kill(process.pid), EXIT_TIMEOUT_MS);
}
