import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { FormulaDependencyTree } from '@univerjs/engine-formula';
import { expect, test, vi } from 'vitest';
import type {
  CalculationMessage,
  CalculationRequest,
  GridMutation,
} from '#shared/workbook/calculation/worker-protocol';
import './main.ts';

const page = vi.hoisted(() => {
  const replies: CalculationMessage[] = [];
  const listeners: ((event: { data: CalculationRequest }) => void)[] = [];
  vi.stubGlobal('addEventListener', (_: string, listener: (typeof listeners)[0]) => listeners.push(listener));
  vi.stubGlobal('postMessage', (message: CalculationMessage) => replies.push(message));
  return { replies, send: (data: CalculationRequest) => listeners.forEach((listener) => listener({ data })) };
});

const numbers = Object.fromEntries(Array.from({ length: 100 }, (_, row) => [row, { 0: { f: `=${row}+1` } }]));
const calls = {
  0: { 0: { f: '=OFFSET(C1,INDIRECT("B1"),0)' }, 1: { v: 1, t: 2 }, 2: { f: '=5+5' } },
  1: { 0: { f: '=INDIRECT("C"&INDIRECT("B1"))' }, 2: { f: '=C1+10' } },
  2: { 0: { f: '=SUM(OFFSET(C1,0,0,A2/10,1))' }, 2: { f: '=C2+10' } },
};
const sheetOf = (id: string, cellData: object) => ({ id, name: id, cellData, rowCount: 200, columnCount: 10 });
const sheets = { s: sheetOf('s', numbers), t: sheetOf('t', calls) };
page.send({ workbook: { id: 'w', sheetOrder: ['s', 't'], sheets } as never, names: {} });

async function compute(params: object) {
  page.replies.length = 0;
  const id = 'formula.mutation.set-formula-calculation-start';
  page.send({ id, params: { commands: [], ...params }, options: undefined, moves: 0 });
  await vi.waitFor(() => expect(JSON.stringify(page.replies)).toContain('functionsExecutedState'), 10_000);
}

test('calls within calls follow a change of a cell that they read', async () => {
  await compute({ forceCalculation: true });
  const cellValue = { 0: { 1: { v: 2, t: 2 } } };
  const params = { unitId: 'w', subUnitId: 't', cellValue };
  page.send({ id: 'sheet.mutation.set-range-values', params, options: undefined, moves: 0 });
  const range = { startRow: 0, endRow: 0, startColumn: 1, endColumn: 1 };
  await compute({ dirtyRanges: [{ unitId: 'w', sheetId: 't', range }] });
  const result = { 0: { 0: { v: 30 } }, 1: { 0: { v: 20 } }, 2: { 0: { v: 30 } } };
  const { params: results } = page.replies.find(
    (reply) => typeof reply === 'object' && reply.id === 'formula.mutation.set-formula-calculation-result',
  ) as GridMutation;
  expect(results).toMatchObject({ unitData: { w: { t: result } } });
});

test('what was found out about the formulas takes no memory between calculations', async () => {
  const found: WeakRef<object>[] = [];
  const { prototype } = FormulaDependencyTree;
  const { pushRangeList } = prototype;
  prototype.pushRangeList = function follow(ranges) {
    found.push(new WeakRef(this));
    pushRangeList.call(this, ranges);
  };
  await compute({ forceCalculation: true });
  prototype.pushRangeList = pushRangeList;
  await setImmediate();
  setFlagsFromString('--expose-gc');
  (runInNewContext('gc') as () => void)();
  expect(found.length).toBeGreaterThan(100);
  expect(found.filter((each) => each.deref()).length).toBeLessThan(10);
});

test('the worker shows that it goes on while it computes slow formulas', async () => {
  // Each look at the clock takes a second.
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000));
  await compute({ forceCalculation: true });
  expect(page.replies.filter((reply) => reply === 'pong').length).toBeGreaterThan(10);
});
