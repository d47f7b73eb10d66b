/*
 * Starts a connector's program, feeds it its input, collects both output streams and reports
 * announced authorization pages while it runs. Options are checked before the start. A failure of
 * the process, the deadline, a cancellation and a flood of output all go through one stop
 * function, which keeps the first reason and kills the tree. The outcome is settled in one place,
 * after the process and its pipes have closed.
 */
import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { Deadline } from '#shared/lib/deadline';
import type { Platform } from '#shell';
import { ConnectorProcessError } from '../errors.ts';
import { isIntegerIn } from '../package/values.ts';
import { type ConnectorAuthorizationEvent, connectorAuthorizationLine } from './authorization.ts';
import { connectorProcessEnvironment, invalidOptions } from './environment.ts';
import { CapturedOutput } from './output.ts';

const MIB = 1024 * 1024;
const DEFAULT_TIMEOUT_MS = 90_000;
const MAX_TIMEOUT_MS = 900_000;
const MAX_ANNOUNCEMENTS = 32;
/** Output over the budget is dropped. A program that writes this much is out of control, and is ended. */
const FLOOD_BYTES = 64 * MIB;

export type ProcessControl = Pick<Platform, 'childrenLeadGroups' | 'killTree'>;

export interface ConnectorProcessOptions {
  executable: string;
  args: string[];
  cwd: string;
  env?: Record<string, string | undefined>;
  stdin?: string;
  timeoutMs?: number;
  /** For both output streams together. */
  maxOutputBytes?: number;
  signal?: AbortSignal;
  authorizationDomains?: string[];
  onAuthorizationEvent?(event: ConnectorAuthorizationEvent): void;
}

export interface ConnectorProcessResult {
  /** Null if a signal ended the process. */
  exitCode: number | null;
  signal: string | null;
  stdout: string;
  stderr: string;
  outputTruncated: boolean;
}

const aborted = () => new ConnectorProcessError('连接器命令已取消', 'PROCESS_ABORTED');
const timedOut = () => new ConnectorProcessError('连接器命令执行超时', 'PROCESS_TIMEOUT');
const flooding = () => new ConnectorProcessError('连接器命令输出过多，已终止', 'PROCESS_OUTPUT_FLOOD');
const notStarted = (cause: unknown) =>
  new ConnectorProcessError('连接器程序无法启动', 'PROCESS_START_FAILED', { cause });

/** Runs a connector's program without a shell. A run that is stopped throws once its process tree is gone. */
export async function runConnectorProcess(
  options: ConnectorProcessOptions,
  platform: ProcessControl,
): Promise<ConnectorProcessResult> {
  const { executable, args, cwd, stdin = '', timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes = MIB, signal } = options;
  const areTexts = [executable, cwd, ...args].every((text) => typeof text === 'string' && !text.includes('\0'));
  if (!areTexts || !isAbsolute(executable) || !isAbsolute(cwd) || Buffer.byteLength(stdin) > MIB) invalidOptions();
  // The time limit is a negated range so that NaN, for which both comparisons are false, is
  // refused too.
  if (!(timeoutMs >= 1 && timeoutMs <= MAX_TIMEOUT_MS) || !isIntegerIn(maxOutputBytes, 1, 16 * MIB)) invalidOptions();
  // A signal that was aborted earlier fires no further event, so the listener below would miss it.
  if (signal?.aborted) throw aborted();
  const env = connectorProcessEnvironment(options.env);

  let child: ChildProcessWithoutNullStreams;
  try {
    child = spawn(executable, args, { cwd, env, windowsHide: true, detached: platform.childrenLeadGroups });
  } catch (error) {
    throw notStarted(error);
  }
  // `close` comes once the process has ended and its output pipes are closed as well, so no data
  // can follow it.
  const closed = new Promise<void>((resolve) => child.once('close', () => resolve()));
  let stopped: { reason: Error; terminated: Promise<void> } | undefined;
  const stop = (reason: Error) => {
    // The first reason stands: a cancellation during the kill after a timeout still reports the
    // timeout, and the tree is killed once.
    stopped ??= { reason, terminated: terminateTree(child, platform) };
  };
  // A missing executable shows up here and not as an exception from `spawn`; without a listener,
  // the event would be thrown.
  child.on('error', (error) => stop(notStarted(error)));
  const deadline = new Deadline(timeoutMs, () => stop(timedOut()));
  const abort = () => stop(aborted());
  signal?.addEventListener('abort', abort);

  const announce = announcer(options);
  const budget = { bytesLeft: maxOutputBytes, isExceeded: false };
  // Lines that arrive during the kill no longer announce a page.
  const onLine = (line: string) => (stopped ? undefined : announce(line));
  const [stdout, stderr] = [new CapturedOutput(budget, onLine), new CapturedOutput(budget, onLine)];
  let received = 0;
  const writeTo = (output: CapturedOutput) => (chunk: Buffer) => {
    // Counts the raw bytes of both streams, including those that the budget drops.
    received += chunk.length;
    if (received > FLOOD_BYTES) stop(flooding());
    output.write(chunk);
  };
  // A start that fails for want of file handles leaves the streams unset.
  child.stdout?.on('data', writeTo(stdout));
  child.stderr?.on('data', writeTo(stderr));
  // A program that exits without reading its input can cause a write error, which would be thrown
  // without a listener. Ending the stream, even with empty input, lets a program that reads to the
  // end go on.
  child.stdin?.on('error', () => undefined).end(stdin);

  await closed;
  deadline.clear();
  signal?.removeEventListener('abort', abort);
  // This passes on a last line without a line feed, which can still announce a page, so it has to
  // follow `close`.
  stdout.end();
  stderr.end();
  if (stopped) {
    await stopped.terminated;
    throw stopped.reason;
  }
  const { exitCode, signalCode } = child;
  return { exitCode, signal: signalCode, stdout: stdout.text, stderr: stderr.text, outputTruncated: budget.isExceeded };
}

async function terminateTree(child: ChildProcess, platform: ProcessControl): Promise<void> {
  // A program that never started has no process id and nothing to kill.
  if (child.pid === undefined) return;
  await platform.killTree(child.pid);
  child.kill('SIGKILL');
  // A descendant that escaped would hold the pipes open, and the run would never end.
  child.stdout?.destroy();
  child.stderr?.destroy();
}

function announcer({ authorizationDomains = [], onAuthorizationEvent }: ConnectorProcessOptions) {
  const seen = new Set<string>();
  return (line: string): void => {
    // The limit counts distinct addresses, so a repeated one uses up nothing.
    if (authorizationDomains.length === 0 || seen.size >= MAX_ANNOUNCEMENTS) return;
    const event = connectorAuthorizationLine(line, authorizationDomains);
    if (!event || seen.has(event.url)) return;
    seen.add(event.url);
    try {
      onAuthorizationEvent?.(event);
    } catch {
      // The program goes on waiting for its authorization, and ends by its own timeout.
    }
  };
}
