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

const FAULTS: Record<string, Fault> = {
  崩溃: {
    async inTurn(turn) {
      turn.say('正在处理，');
      await flushed();
      process.kill(process.pid, 'SIGKILL');
      await new Promise(() => undefined);
    },
  },
  迟答: { inTurn: (turn, seconds) => sleep(seconds * 1000, undefined, { signal: turn.signal }) },
  拒停: {
    async inTurn(turn, seconds) {
      turn.refusesToStop = true;
      await sleep(seconds * 1000);
      turn.refusesToStop = false;
    },
  },
  迟收: { onAdmission: (seconds) => sleep(seconds * 1000) },
  拒收: {
    async onAdmission() {
      throw new ZarnError('智能体拒绝了这次请求', 'REFUSED');
    },
  },
  坏帧: {
    async inTurn() {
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

const WORDS = new RegExp(`(?:^|\\s)(${Object.keys(FAULTS).join('|')})(?:\\s+(\\d+))?(?=\\s|$)`);

export function chooseFault(query: string): ChosenFault {
  const [, word = '', seconds = '2'] = restoreVisibleUserText(query).match(WORDS) ?? [];
  const fault = FAULTS[word];
  return {
    admission: async () => fault?.onAdmission?.(Number(seconds)),
    turn: async (turn) => fault?.inTurn?.(turn, Number(seconds)),
  };
}

function flushed(): Promise<void> {
  return new Promise((resolve) => process.stdout.write('', () => resolve()));
}
