/*
 * Checks whether reading a history page costs more in a huge conversation than in a tiny one. Both
 * conversations are written to the session store before the application opens, then read in turn
 * through the page with the same page size, so only the conversation's length differs.
 */
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { type ConversationSpec, RECORDS_PER_TURN, openSessions, writeConversation } from './sessions.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 9;
const PAGES = 20;
/**
 * Exactly one page long, so every read returns the whole conversation. In the long one, 20 pages
 * of 20 turns reach back just 400 turns.
 */
const SHORT = { id: 'history-short', turns: 20 };
const LONG = { id: 'history-long', turns: 10_000 };

/** Measures loading history pages, as when scrolling back through a conversation. */
export async function measureHistory(computer: TestComputer): Promise<Row[]> {
  const store = await openSessions(computer);
  for (const spec of [SHORT, LONG]) writeConversation(store, spec);

  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  const figures: number[] = [];
  const floors: number[] = [];
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    const floor = await timeOfPage(page, SHORT);
    const figure = await timeOfPage(page, LONG);
    if (run === 0) continue;
    floors.push(floor);
    figures.push(figure);
  }
  await close();
  return [
    {
      what: 'History page out of 10,000 turns',
      unit: 'µs',
      figures,
      floor: 'out of 20 turns',
      floors,
      aim: { timesFloor: 1.5 },
    },
  ];
}

/** Returns the mean microseconds per page, paging backwards and wrapping around at the oldest turn. */
function timeOfPage(page: PageTools, { id }: ConversationSpec): Promise<number> {
  // A page must hold 40 messages, two for each of its 20 turns, or the run fails. For the result,
  // 40 ms over 20 pages is 2 ms each, returned as 2000.
  return page.evaluate(`(async () => {
    let cursor = null;
    const startedAt = performance.now();
    for (let read = 0; read < ${PAGES}; read += 1) {
      const page = await zarn.chat.getHistoryPage('${id}', { cursor, limit: ${SHORT.turns * RECORDS_PER_TURN} });
      if (page.messages.length !== ${SHORT.turns * 2}) throw new Error(page.messages.length + ' messages');
      cursor = page.nextCursor;
    }
    return ((performance.now() - startedAt) / ${PAGES}) * 1000;
  })()`);
}
