import { expect, test } from 'vitest';
import { AnswerWindowAccumulator } from './answer-windows.ts';
import { type ModerationRequest, type RiskVerdict, RunModeration, mergeBacklogSegments } from './run-moderation.ts';

const ALPHABET = 'abcdefghijklmnopqrstuvwxy';

test.each([
  [25, 3, ['abcdefghij', 'ijklmnopqr'], 'qrstuvwxy'],
  [10, 10, ['abcdefghij'], null],
  [18, 1, ['abcdefghij', 'ijklmnopqr'], null],
  [5, 5, [], 'abcde'],
  [0, 1, [], null],
])('splits an answer of %i characters into overlapping windows', (length, pieceLength, windows, tail) => {
  const accumulator = new AnswerWindowAccumulator({ windowSize: 10, overlap: 2 });
  const text = ALPHABET.slice(0, length);
  const pieces = text.match(new RegExp(`.{1,${pieceLength}}`, 'g')) ?? [''];
  expect(pieces.flatMap((piece) => accumulator.append(piece))).toEqual(windows);
  expect(accumulator.finalize()).toBe(tail);
  expect(accumulator.finalize()).toBe(null);
});

test('throws if the overlap is as long as the window', () => {
  expect(() => new AnswerWindowAccumulator({ windowSize: 8, overlap: 8 })).toThrow(
    '风控滑窗参数非法：overlap(8) 必须小于 windowSize(8)',
  );
});

test('merges a backlog and keeps the overlap only between two texts', () => {
  const windows = ['abcdefghij', 'ijklmnopqr', 'qrstuvwxy'];
  expect(mergeBacklogSegments(windows, 2)).toEqual([ALPHABET]);
  expect(mergeBacklogSegments(windows, 2, 18)).toEqual(['abcdefghijklmnopqr', 'qrstuvwxy']);
});

/** The test resolves each request manually. */
function setUp() {
  const requests: ModerationRequest[] = [];
  const responders: ((verdict: RiskVerdict | Error) => void)[] = [];
  const rejected: RiskVerdict[] = [];
  const warnings: string[] = [];
  const moderation = new RunModeration({
    windowSize: 10,
    overlap: 2,
    log: { warn: (line) => warnings.push(line) },
    moderate: (request) =>
      new Promise((resolve, reject) => {
        requests.push(request);
        responders.push((verdict) => (verdict instanceof Error ? reject(verdict) : resolve(verdict)));
      }),
    onReject: (verdict) => rejected.push(verdict),
  });
  const respond = async (verdict: RiskVerdict | Error = {}) => {
    responders.shift()!(verdict);
    await new Promise((resolve) => setImmediate(resolve));
  };
  return { moderation, requests, rejected, warnings, respond };
}

test('sends one request at a time, merges the backlog and waits for the last verdict', async () => {
  const { moderation, requests, warnings, respond } = setUp();
  let isDrained = false;
  void moderation.drain().then(() => (isDrained = true));
  const answerText = `${ALPHABET.repeat(2)}z`;
  for (const letter of answerText) moderation.append(letter);
  expect(requests).toEqual([{ text: 'abcdefghij', textStatus: 'partial' }]);
  moderation.finalize();
  moderation.append('too late');
  await respond(new Error('没有网络'));
  expect(warnings).toEqual(['[risk-control] moderate 异常（按 ACCEPT 继续）: 没有网络']);
  expect(requests[1]).toEqual({ text: answerText.slice(8), textStatus: 'complete' });
  expect([moderation.isDrained, isDrained]).toEqual([false, false]);
  await respond();
  expect([moderation.isDrained, isDrained, requests.length]).toEqual([true, true, 2]);
});

test('stops at the first rejection', async () => {
  const { moderation, requests, rejected, respond } = setUp();
  moderation.append(ALPHABET);
  await respond({ securityResult: 'REJECT', remind: '不行' });
  moderation.append(ALPHABET);
  moderation.finalize();
  await moderation.drain();
  expect(rejected).toEqual([{ securityResult: 'REJECT', remind: '不行' }]);
  expect(requests).toHaveLength(1);
});

test('skips an answer that is only whitespace', async () => {
  const { moderation, requests } = setUp();
  moderation.append(' \n'.repeat(30));
  moderation.finalize();
  await moderation.drain();
  expect(requests).toEqual([]);
});
