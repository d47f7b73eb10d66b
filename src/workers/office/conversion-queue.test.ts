import { setImmediate as settle } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { ConversionQueue } from './conversion-queue.ts';
import { OfficeCleanupError, Reporter } from './reporter.ts';

const PDF = Uint8Array.of(1);
let events: string[];
let running: { resolve(pdf?: Uint8Array): void; reject(error: Error): void };
let queue: ConversionQueue;

beforeEach(() => {
  events = [];
  queue = new ConversionQueue({
    service: {
      cachedPdf: async ({ inputPath }) => ({ cached: PDF, broken: 'failed' as const })[inputPath],
      convertOfficeToPdf({ inputPath }, signal) {
        events.push(`convert ${inputPath}`);
        signal.addEventListener('abort', () => events.push(`abort ${inputPath}`));
        return new Promise((resolve, reject) => (running = { resolve, reject }));
      },
    },
    reaper: { startOrphanWpsSweep: async () => void events.push('sweep') },
    reporter: new Reporter((reply) => {
      if (reply.type === 'result') events.push(`${reply.outcome} ${reply.ids.join()}${reply.pdf ? ' pdf' : ''}`);
      if (reply.type === 'cleanup-error') events.push(reply.message);
    }),
    exit: () => events.push('exit'),
  });
});

function ask(id: number, inputPath: string, priority: 'preview' | 'warm' = 'warm'): void {
  queue.handle({
    type: 'convert',
    id,
    inputPath,
    mtimeMs: 1,
    kind: 'docx',
    priority,
    metadataOnly: priority === 'warm',
  });
}

async function newEvents(): Promise<string[]> {
  await settle();
  return events.splice(0);
}

test('sweeps go first, a preview overtakes pre-warming, and cached results never wait', async () => {
  queue.handle({ type: 'pause', paused: true });
  ['a', 'b', 'cached', 'broken'].forEach((path, id) => ask(id, path));
  ask(4, 'b', 'preview');
  queue.handle({ type: 'sweep' });
  expect(await newEvents()).toEqual(['hit 2', 'failed 3']);
  queue.handle({ type: 'pause', paused: false });
  expect(await newEvents()).toEqual(['sweep', 'convert b']);
  running.resolve(PDF);
  expect(await newEvents()).toEqual(['converted 1,4 pdf', 'convert a']);
  running.reject(new OfficeCleanupError('left running'));
  expect(await newEvents()).toEqual(['left running', 'failed 0']);
});

test('a cancellation ends the running conversion and drops the others, and later ones run', async () => {
  ['a', 'b'].forEach((path, id) => ask(id, path));
  expect(await newEvents()).toEqual(['convert a']);
  ask(2, 'c');
  queue.handle({ type: 'cancel' });
  expect(await newEvents()).toEqual(['skipped 1', 'skipped 2', 'abort a']);
  ask(3, 'b');
  running.resolve();
  expect(await newEvents()).toEqual(['failed 0', 'convert b']);
});

test('holds 40 tasks, and on close drops them and exits after the running one', async () => {
  for (let id = 0; id <= 40; id += 1) ask(id, `file${id}`);
  expect(await newEvents()).toEqual(['skipped 40', 'convert file0']);
  queue.handle({ type: 'close' });
  queue.handle({ type: 'pause', paused: false });
  ask(41, 'cached');
  expect(await newEvents()).toEqual(['abort file0']);
  running.resolve();
  expect(await newEvents()).toEqual(['failed 0', 'exit']);
});
