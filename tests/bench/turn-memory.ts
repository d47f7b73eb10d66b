import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { openInspected } from './core-inspector.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { AGENT_IS_READY } from './windows.ts';

const FIRST = 100;
const LAST = 1000;
const TURNS_PER_TASK = 50;
/** Most of a turn is waiting. The core runs at most eight tasks at once. */
const TASKS_AT_ONCE = 6;
/** Lets reports and saves of the last turns finish. */
const SETTLE_MS = 5_000;

/** Measures what the core keeps in memory of turns that have ended. */
export async function measureTurnMemory(computer: TestComputer): Promise<Row[]> {
  const { control } = computer.development.cloud;
  const { points } = control;
  control.points = 1_000_000;
  const { page, core, close } = await openInspected(computer);
  await page.timeWhen(AGENT_IS_READY);

  await runTurns(page, FIRST);
  const before = await heapMegabytes(core);
  await runTurns(page, LAST - FIRST);
  const after = await heapMegabytes(core);
  core.detach();
  await close();
  control.points = points;
  return [
    {
      what: `The core's heap: growth from turn ${FIRST} to ${LAST}`,
      unit: 'MB',
      figures: [after - before],
      floor: 'its size before',
      floors: [before],
      aim: { figure: 2 },
    },
  ];
}

async function runTurns(page: PageTools, count: number): Promise<void> {
  await page.evaluate(`(async () => {
    async function runTask() {
      const { id } = await zarn.chat.createConversation('任务', undefined, 'devu');
      for (let turn = 0; turn < ${TURNS_PER_TASK}; turn++) {
        const ended = new Promise((resolve) => {
          const stop = zarn.chat.onStream((event) => {
            if (event.conversationId !== id || !['done', 'error', 'aborted'].includes(event.type)) return;
            stop();
            resolve();
          });
        });
        await zarn.chat.send(id, '你好 ' + turn, { permissionProfile: 'default' });
        await ended;
      }
    }
    let left = ${count / TURNS_PER_TASK};
    const runTasks = async () => {
      while (left-- > 0) await runTask();
    };
    await Promise.all(Array.from({ length: ${TASKS_AT_ONCE} }, runTasks));
  })()`);
}

async function heapMegabytes(core: PageTools): Promise<number> {
  await delay(SETTLE_MS);
  // What only weak references and finalizers hold needs a second pass.
  for (let pass = 0; pass < 2; pass += 1) await core.send('HeapProfiler.collectGarbage');
  return (await core.send('Runtime.getHeapUsage')).usedSize / 1024 ** 2;
}
