import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { processorTime } from './answer-check.ts';
import { askForLongAnswer } from './long-answer.ts';
import type { Row } from './measure.ts';
import { openApplication } from './windows.ts';

const RUNS = 2;
const POLL_MS = 200;
/** The final frame follows the end of the turn. */
const SETTLE_MS = 1_000;

interface Sample {
  characters: number;
  cpuMs: number;
}

/** Measures the core's CPU time for a 200 KB answer, with and without the report service and the phone relay. */
export async function measureReports(computer: TestComputer): Promise<Row[]> {
  const file = join(computer.dir, 'installation/resources/services.json');
  const services = await readFile(file, 'utf8');
  const isLeftOut = (key: string) => key === 'conversationReport' || key === 'phoneRelay';
  const without = JSON.stringify(JSON.parse(services), (key, value: unknown) => (isLeftOut(key) ? undefined : value));
  const floors: Sample[][] = [];
  const answers: Sample[][] = [];
  for (let run = 0; run < RUNS; run += 1) {
    await writeFile(file, without);
    floors.push(await sampleAnswer(computer).finally(() => writeFile(file, services)));
    answers.push(await sampleAnswer(computer));
  }
  const total = (samples: Sample[]) => samples.at(-1)!.cpuMs - samples[0]!.cpuMs;
  return [
    {
      what: 'Reported and mirrored long answer: CPU time of the core',
      unit: 'ms',
      figures: answers.map(total),
      floor: 'without reports and the relay',
      floors: floors.map(total),
      aim: { timesFloor: 1.25 },
    },
    {
      what: 'Reported and mirrored long answer: 100 characters of the last quarter',
      unit: 'µs',
      figures: answers.map((samples) => costOf(samples, 0.75, 1)),
      floor: 'of the first quarter',
      floors: answers.map((samples) => costOf(samples, 0, 0.25)),
      aim: { timesFloor: 1 },
    },
  ];
}

async function sampleAnswer(computer: TestComputer): Promise<Sample[]> {
  const { page, close } = await openApplication(computer);
  await askForLongAnswer(page);
  const samples: Sample[] = [];
  const sample = async () => {
    const [characters, hasEnded] = await page.evaluate<[number, boolean]>('[received, !!window.hasEnded]');
    samples.push({ characters, cpuMs: await processorTime(computer.pid) });
    return hasEnded;
  };
  while (!(await sample())) await delay(POLL_MS);
  await delay(SETTLE_MS);
  await sample();
  await close();
  return samples;
}

/** Leaves out what happens before the first piece and after the last. */
function costOf(samples: Sample[], from: number, to: number): number {
  const total = samples.at(-1)!.characters;
  const part = samples.filter(({ characters }) => characters > from * total && characters < to * total);
  const [first, last] = [part[0]!, part.at(-1)!];
  return ((last.cpuMs - first.cpuMs) * 1000 * 100) / (last.characters - first.characters);
}
