/*
 * Lets a prompt trigger a failure on purpose. `chooseFault` finds the first trigger word in the
 * user's visible text and returns two functions, one to await before the turn is accepted and one
 * inside the turn. Each does nothing unless the chosen fault has a step for that moment, so
 * callers can await both for every prompt.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { ZarnError } from '#shared/lib/errors';
import type { Turn } from './turn.ts';

/**
 * Fault injection: a prompt containing one of the trigger words, delimited by whitespace, causes that fault before the
 * model is called. An optional number sets the duration: "迟答 5" waits five seconds. The default is two.
 */
interface Fault {
  /** Runs before the turn is accepted. */
  onAdmission?(seconds: number): Promise<void>;
  /** Runs inside the turn, before the model is called. */
  inTurn?(turn: Turn, seconds: number): Promise<void>;
}

const OPENING = '先整理一下前面的内容。';
const COMPACTION = {
  before: { tokens: 120_000 },
  after: { tokens: 30_000, context_percent: 15 },
  saved: { percent: 75 },
};

/**
 * Undefined `statistics` stand for a compaction that failed. If the turn is aborted during the
 * wait, `sleep` rejects and `end` isn't called.
 */
async function compact(turn: Turn, seconds: number, statistics: object | undefined): Promise<void> {
  turn.say(OPENING);
  const end = turn.startCompaction();
  await sleep(seconds * 1000, undefined, { signal: turn.signal });
  end(statistics);
}

const FAULTS: Record<string, Fault> = {
  崩溃: {
    async inTurn(turn) {
      turn.say('正在处理，');
      // SIGKILL leaves no chance to write what is still buffered, so the text has to be out first.
      await flushed();
      process.kill(process.pid, 'SIGKILL');
      // Never settles, so the turn can't go on to the model before the signal takes effect.
      await new Promise(() => undefined);
    },
  },
  迟答: { inTurn: (turn, seconds) => sleep(seconds * 1000, undefined, { signal: turn.signal }) },
  拒停: {
    async inTurn(turn, seconds) {
      turn.refusesToStop = true;
      turn.say(OPENING);
      // Takes no signal, unlike the other waits inside a turn, so an abort doesn't shorten it.
      await sleep(seconds * 1000);
      turn.refusesToStop = false;
    },
  },
  迟收: { onAdmission: (seconds) => sleep(seconds * 1000) },
  拒收: {
    async onAdmission() {
      throw new ZarnError('助手拒绝了这次请求', 'REFUSED');
    },
  },
  警告: {
    async inTurn(turn, seconds) {
      turn.say(OPENING);
      turn.warn(new ZarnError('模型服务暂时不可用', 'service_unavailable'));
      await sleep(seconds * 1000, undefined, { signal: turn.signal });
    },
  },
  压缩: { inTurn: (turn, seconds) => compact(turn, seconds, COMPACTION) },
  压缩失败: { inTurn: (turn, seconds) => compact(turn, seconds, undefined) },
  坏帧: {
    async inTurn() {
      // The header gives the true length, 14 bytes, so the frame is complete, but its JSON is cut
      // off and can't be parsed.
      const body = Buffer.from('{"request_id":');
      const header = Buffer.alloc(4);
      header.writeUInt32LE(body.length);
      process.stdout.write(Buffer.concat([header, body]));
    },
  },
};

export interface ChosenFault {
  admission(): Promise<void>;
  turn(turn: Turn): Promise<void>;
}

export const FAULT_WORDS = Object.keys(FAULTS);

/**
 * The lookahead demands that a word ends at whitespace or the end. That also makes "压缩失败" match as
 * a whole, although "压缩" is tried first. In "迟答 5秒" the number isn't delimited, so the word
 * matches without it and the default of two seconds applies.
 */
const WORDS = new RegExp(`(?:^|\\s)(${FAULT_WORDS.join('|')})(?:\\s+(\\d+))?(?=\\s|$)`);

export function chooseFault(query: string): ChosenFault {
  const [, word = '', seconds = '2'] = restoreVisibleUserText(query).match(WORDS) ?? [];
  const fault = FAULTS[word];
  return {
    admission: async () => fault?.onAdmission?.(Number(seconds)),
    turn: async (turn) => fault?.inTurn?.(turn, Number(seconds)),
  };
}

/**
 * The callback of an empty write runs once the writes queued before it have been handled.
 */
function flushed(): Promise<void> {
  return new Promise((resolve) => process.stdout.write('', () => resolve()));
}
