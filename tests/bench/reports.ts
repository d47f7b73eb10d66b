/*
 * Samples the core's CPU time while a long answer arrives, in three settings: without reporting,
 * with it, and asked from the phone. Each sample pairs the characters received so far with the CPU
 * time used so far, and the figures are differences between samples. One row compares the whole
 * answer with the setting without reporting; the other compares the last quarter of an answer with
 * its own first quarter, which shows whether the cost per character grows with length.
 */
import { randomUUID } from 'node:crypto';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { processorTime } from './answer-check.ts';
import { askForLongAnswer, countAnswer } from './long-answer.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { withoutReporting } from './reporting.ts';
import { openApplication } from './windows.ts';

const RUNS = 2;
const POLL_MS = 200;
/** The final frame follows the end of the turn. */
const SETTLE_MS = 1_000;
const GATEWAY_WAIT_MS = 3_000;
const ANSWER_TIMEOUT_MS = 90_000;

/**
 * Both values are running totals, so only differences between samples mean anything.
 */
interface Sample {
  characters: number;
  cpuMs: number;
}

/** Measures the core's CPU time for a 200 KB answer, with and without the report service and the phone relay. */
export async function measureReports(computer: TestComputer): Promise<Row[]> {
  const floors: Sample[][] = [];
  const answers: Sample[][] = [];
  const fromPhone: Sample[][] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // The services are configured again before the next two answers, and each answer gets a
    // freshly opened application.
    floors.push(await withoutReporting(computer, () => sampleAnswer(computer)));
    answers.push(await sampleAnswer(computer));
    fromPhone.push(await sampleAnswer(computer, (page) => askFromPhone(computer, page)));
  }
  // Leaves out the CPU time used before the first sample, such as that of the start.
  const total = (samples: Sample[]) => samples.at(-1)!.cpuMs - samples[0]!.cpuMs;
  const rows = (what: string, runs: Sample[][]): Row[] => [
    {
      what: `${what}: CPU time of the core`,
      unit: 'ms',
      figures: runs.map(total),
      floor: 'without reports and the relay',
      floors: floors.map(total),
      aim: { timesFloor: 1.25 },
    },
    {
      what: `${what}: 100 characters of the last quarter`,
      unit: 'µs',
      figures: runs.map((samples) => costOf(samples, 0.75, 1)),
      floor: 'of the first quarter',
      floors: runs.map((samples) => costOf(samples, 0, 0.25)),
      aim: { timesFloor: 1 },
    },
  ];
  return [...rows('Reported long answer', answers), ...rows('Long answer to the phone', fromPhone)];
}

/** Starts a topic on the phone. */
export async function askFromPhone(computer: TestComputer, page: PageTools, text = '长答案'): Promise<void> {
  // Comes before the message is sent, so that no piece of the answer arrives uncounted.
  await countAnswer(page);
  const { phoneCloud } = computer.development.cloud.peers;
  while (phoneCloud.size === 0) await delay(POLL_MS);
  // The gateway joins the relay shortly after the agent is ready.
  await delay(GATEWAY_WAIT_MS);
  // The current time serves as a new conversation id, which makes this a new topic.
  const [id, conversationId] = [randomUUID(), String(Date.now())];
  const params = {
    id,
    sessionId: conversationId,
    message: { messageId: id, parts: [{ kind: 'text', text }] },
  };
  for (const peer of phoneCloud) peer.send({ jsonrpc: '2.0', id, method: 'message/stream', conversationId, params });
}

async function sampleAnswer(computer: TestComputer, ask = askForLongAnswer): Promise<Sample[]> {
  const { page, close } = await openApplication(computer);
  await ask(page);
  const deadline = Date.now() + ANSWER_TIMEOUT_MS;
  const samples: Sample[] = [];
  const sample = async () => {
    // Read in one evaluation, so the count and the end belong to the same moment.
    const [characters, hasEnded] = await page.evaluate<[number, boolean]>('[received, !!window.hasEnded]');
    samples.push({ characters, cpuMs: await processorTime(computer.pid) });
    return hasEnded;
  };
  // Takes at least one sample, even if the answer has already ended.
  while (!(await sample())) {
    if (Date.now() > deadline) throw new Error('The long answer did not end');
    await delay(POLL_MS);
  }
  // One more sample adds the work that the core does after the end of the turn.
  await delay(SETTLE_MS);
  await sample();
  await close();
  return samples;
}

/** Leaves out what happens before the first piece and after the last. */
function costOf(samples: Sample[], from: number, to: number): number {
  // Of 200,000 characters, the last quarter takes the samples between 150,000 and 200,000, without
  // the limits themselves. If they go from 150,400 to 199,000 characters in 486 ms, 100 characters
  // cost 1,000 µs. The part needs two samples with different counts, or there is nothing to divide
  // by.
  const total = samples.at(-1)!.characters;
  const part = samples.filter(({ characters }) => characters > from * total && characters < to * total);
  const [first, last] = [part[0]!, part.at(-1)!];
  return ((last.cpuMs - first.cpuMs) * 1000 * 100) / (last.characters - first.characters);
}
