/*
 * Compares a message search over 500 conversations with reading the same histories over the
 * bridge, and the core's slowest reply during searches with its slowest reply when idle. The
 * conversations are written to the store before the application opens and deleted after it has
 * closed. The measured code is built from strings that run in the page, so times taken there leave
 * out the way between this process and the page. The order within a run matters, since renaming
 * makes the next search a first one and the search after that a repeated one.
 */
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import { withoutReporting } from './reporting.ts';
import { endOf, openSessions, writeConversation } from './sessions.ts';
import { slowestReply } from './slowest-reply.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 3;
const TURNS = 50;
const IDS = Array.from({ length: 500 }, (_, index) => `search-${index}`);

/**
 * Only the last turn's answer ends with this text, so each conversation gives one hit and any
 * total but 500 throws, rather than timing an incomplete search. The braces keep the names in a
 * block of their own, which lets SEARCH + SEARCH stand in one function.
 */
const SEARCH = `{
  const request = { requestId: 'bench', query: '${endOf(TURNS)}', conversationIds: ids };
  const { total } = await zarn.chat.searchMessages(request);
  if (total !== ids.length) throw new Error(total + ' hits');
}`;

/**
 * Both workers draw from the same iterator, so each history is read once, and a worker that
 * finishes early takes the next id.
 */
const READ = `{
  const queue = ids.values();
  const work = async () => { for (const id of queue) await zarn.chat.getMessages(id, 0); };
  await Promise.all([work(), work()]);
}`;

/** A rename changes a conversation's time, so the next search reads it again. */
const OUTDATE_CACHE = `for (const id of ids) await zarn.chat.renameConversation(id, String(Math.random()));`;

/**
 * Supplies the `ids` that SEARCH, READ and OUTDATE_CACHE refer to. None of them runs without this
 * wrapper.
 */
const inPage = (body: string) => `(async () => { const ids = ${JSON.stringify(IDS)}; ${body} })()`;
const timed = (work: string) => inPage(`const from = performance.now(); ${work} return performance.now() - from;`);

/** Measures the message search against reading the same histories. */
export function measureSearch(computer: TestComputer): Promise<Row[]> {
  // Otherwise the core would still be reporting 500 new titles while it searches.
  return withoutReporting(computer, () => measureQuietSearch(computer));
}

async function measureQuietSearch(computer: TestComputer): Promise<Row[]> {
  const store = await openSessions(computer);
  for (const id of IDS) writeConversation(store, { id, turns: TURNS });

  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  // The agent loads each history on its first read.
  await page.evaluate(timed(READ));
  const runs: Record<'read' | 'first' | 'repeated' | 'idle' | 'blocked', number>[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    await page.evaluate(inPage(OUTDATE_CACHE));
    const read = await page.evaluate<number>(timed(READ));
    const first = await page.evaluate<number>(timed(SEARCH));
    const repeated = await page.evaluate<number>(timed(SEARCH));
    // The repeated search has left the cache filled. Renaming again makes the first search of the
    // blocked measurement read everything, while the second one there finds the cache.
    await page.evaluate(inPage(OUTDATE_CACHE));
    const idle = await page.evaluate<number>(slowestReply('await new Promise((done) => setTimeout(done, 1000));'));
    runs.push({
      read,
      first,
      repeated,
      idle,
      blocked: await page.evaluate<number>(slowestReply(`await ${inPage(SEARCH + SEARCH)};`)),
    });
  }
  await close();
  for (const id of IDS) store.delete(id);

  const all = (name: keyof (typeof runs)[number]) => runs.map((run) => run[name]);
  const reading = { unit: 'ms', floor: 'reading them over the bridge, two at a time', floors: all('read') } as const;
  return [
    { ...reading, what: 'Searching 500 conversations of 50 turns', figures: all('first'), aim: { timesFloor: 1.3 } },
    { ...reading, what: 'Searching them again', figures: all('repeated'), aim: { timesFloor: 0.1 } },
    {
      what: 'Slowest reply of the core meanwhile',
      unit: 'ms',
      figures: all('blocked'),
      floor: 'when idle',
      floors: all('idle'),
      aim: { figure: 50 },
    },
  ];
}
