/*
 * Measures how smoothly the chat shows a long streamed answer, and whether its pieces get more
 * expensive as the answer grows. The same kind of text is also streamed over a WebSocket into a
 * bare `pre` as the floor for frames. Both pages maintain the globals `received` and `hasEnded`,
 * which lets `watch` sample either of them without knowing which it is. `costOfPiece` then
 * compares parts of one answer using those samples.
 */
import type { WebSocket } from 'ws';
import { delay } from '#shared/lib/async';
import { longAnswer } from '../../dev/cloud/model-texts.ts';
import type { TestComputer } from '../support/application.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { AGENT_IS_READY, openApplication, openEmptyPage } from './windows.ts';

const RUNS = 2;
/** Matches the pace of the development model's long-answer scene. */
const PIECE_LENGTH = 10;
const PIECES_PER_SECOND = 500;
const SAMPLE_MS = 200;

interface Sample {
  pieces: number;
  /** Cumulative busy time of the page's main thread. */
  busyMs: number;
}

interface Stream {
  longestFrame: number;
  samples: Sample[];
}

/** Measures streaming 200 KB of Markdown at 500 chunks per second. */
export async function measureLongAnswer(computer: TestComputer): Promise<Row[]> {
  const answers: Stream[] = [];
  const floors: Stream[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    floors.push(await streamIntoPre(computer));
    answers.push(await streamIntoChat(computer));
  }
  return [
    {
      what: 'Long answer: longest frame',
      unit: 'ms',
      figures: answers.map(({ longestFrame }) => longestFrame),
      floor: 'its text alone in a pre',
      floors: floors.map(({ longestFrame }) => longestFrame),
      aim: { figure: 50 },
    },
    {
      what: 'Long answer: a piece of the last quarter',
      unit: 'µs',
      figures: answers.map(({ samples }) => costOfPiece(samples, 0.75, 1)),
      floor: 'one of the first quarter',
      floors: answers.map(({ samples }) => costOfPiece(samples, 0, 0.25)),
      aim: { timesFloor: 1.25 },
    },
  ];
}

async function streamIntoChat(computer: TestComputer): Promise<Stream> {
  const { page, close } = await openApplication(computer);
  await askForLongAnswer(page);
  const stream = await watch(page);
  await close();
  return stream;
}

/** Makes the page count an answer's characters in `received`, and set `hasEnded` when it is done. */
export async function countAnswer(page: PageTools): Promise<void> {
  await page.timeWhen(AGENT_IS_READY);
  // Must run before the question is sent, or the first deltas would be missed. The counters are
  // put on `window` because later evaluations read them.
  await page.evaluate(`{
    window.received = 0;
    window.hasEnded = false;
    zarn.chat.onStream((event) => {
      if (event.type === 'delta') received += event.text.length;
      if (event.type === 'done') window.hasEnded = true;
    });
  }`);
}

export async function askForLongAnswer(page: PageTools): Promise<void> {
  await countAnswer(page);
  // The text goes to whatever has focus, so the composer must already be focused when this is
  // called.
  await page.send('Input.insertText', { text: '长答案' });
  await page.send('Input.dispatchKeyEvent', {
    type: 'keyDown',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 13,
  });
}

async function streamIntoPre(computer: TestComputer): Promise<Stream> {
  const { page, close } = await openEmptyPage(computer, (socket) => void sendAnswer(socket));
  // The handlers are set in the same task that creates the socket, so no message can arrive before
  // them. Here the closing of the socket marks the end of the answer.
  await page.evaluate(`{
    window.received = 0;
    const view = document.body.appendChild(document.createElement('pre'));
    view.style = 'height: 90vh; overflow: auto; white-space: pre-wrap';
    const socket = new WebSocket('ws://' + location.host);
    socket.onclose = () => { window.hasEnded = true; };
    socket.onmessage = ({ data }) => {
      received += data.length;
      view.append(data);
    };
  }`);
  const stream = await watch(page);
  await close();
  return stream;
}

async function sendAnswer(socket: WebSocket): Promise<void> {
  const text = longAnswer();
  const startedAt = performance.now();
  for (let sent = 0; sent < text.length;) {
    // Counts the characters due by elapsed time, so late timers are made up for by a burst instead
    // of slowing the stream. After 100 ms, 0.1 × 500 × 10 = 500 characters are due, which is 50
    // pieces.
    const due = ((performance.now() - startedAt) / 1000) * PIECES_PER_SECOND * PIECE_LENGTH;
    for (; sent < Math.min(due, text.length); sent += PIECE_LENGTH) socket.send(text.slice(sent, sent + PIECE_LENGTH));
    await delay(1000 / PIECES_PER_SECOND);
  }
  // Tells the page that the answer is complete.
  socket.close();
}

/** Samples the page until the answer ends. */
async function watch(page: PageTools): Promise<Stream> {
  // Use thread time, so that load from other processes isn't counted.
  await page.send('Performance.enable', { timeDomain: 'threadTicks' });
  // Evaluated at the top level, so its `var` becomes a global that can be read once the stream has
  // ended.
  await page.evaluate(RECORD_FRAMES);
  const samples: Sample[] = [];
  for (;;) {
    // Both values come from one evaluation, so when `hasEnded` is true the count is final. It may
    // still be undefined in the bare page, hence the conversion to a boolean.
    const [received, hasEnded] = await page.evaluate<[number, boolean]>('[received, !!window.hasEnded]');
    const { metrics } = await page.send('Performance.getMetrics');
    const busy = metrics.find(({ name }) => name === 'TaskDuration')!.value;
    samples.push({ pieces: received / PIECE_LENGTH, busyMs: busy * 1000 });
    // Leaves only after storing the sample, so the last one covers the whole answer.
    if (hasEnded) break;
    await delay(SAMPLE_MS);
  }
  return { longestFrame: await page.evaluate<number>('longestFrame'), samples };
}

/** Returns the microseconds per chunk between two fractions of the answer. */
function costOfPiece(samples: readonly Sample[], from: number, to: number): number {
  const all = samples.at(-1)!.pieces;
  // Takes the nearest samples at or outside both limits. For a start of 0 this is the last sample
  // without any text, so waiting before it isn't counted, but at least one sample must precede the
  // first piece.
  const first = samples.findLast(({ pieces }) => pieces <= all * from)!;
  const last = samples.find(({ pieces }) => pieces >= all * to)!;
  // With 20,000 pieces, the last quarter starts at 15,000. If busy time grows from 3000 to 3600 ms
  // over those 5,000 pieces, each costs 0.12 ms, or 120 µs.
  return ((last.busyMs - first.busyMs) / (last.pieces - first.pieces)) * 1000;
}
