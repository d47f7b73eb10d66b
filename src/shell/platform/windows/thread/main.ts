import { parentPort, workerData } from 'node:worker_threads';
import { writeClipboardText } from '../native/clipboard.ts';
import { execute } from '../native/execute.ts';
import { showError } from '../native/message-box.ts';
import { recycle } from '../native/recycle.ts';
import { replaceFile } from '../native/replace.ts';

/** Calls that may wait for the user, another program or a slow drive. */
const CALLS = { execute, recycle, replaceFile, showError, writeClipboardText };
export type WaitingCalls = typeof CALLS;

const { name, args } = workerData as { name: keyof WaitingCalls; args: unknown[] };
const call = CALLS[name] as (...args: unknown[]) => unknown;
parentPort!.postMessage(call(...args));
