import { expect, test, vi } from 'vitest';
import type { CalculationMessage, CalculationRequest } from '#shared/workbook/calculation/worker-protocol';
import './main.ts';

const page = vi.hoisted(() => {
  const replies: CalculationMessage[] = [];
  const listeners: ((event: { data: CalculationRequest }) => void)[] = [];
  vi.stubGlobal('addEventListener', (_: string, listener: (typeof listeners)[0]) => listeners.push(listener));
  vi.stubGlobal('postMessage', (message: CalculationMessage) => replies.push(message));
  return { replies, send: (data: CalculationRequest) => listeners.forEach((listener) => listener({ data })) };
});

test('the worker shows that it goes on while it computes slow formulas', async () => {
  const cellData = Object.fromEntries(Array.from({ length: 100 }, (_, row) => [row, { 0: { f: `=${row}+1` } }]));
  const sheets = { s: { id: 's', name: 'S1', cellData, rowCount: 200, columnCount: 10 } };
  page.send({ workbook: { id: 'w', sheetOrder: ['s'], sheets } as never, names: {} });
  // Each look at the clock takes a second.
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000));
  const params = { commands: [], forceCalculation: true };
  page.send({ id: 'formula.mutation.set-formula-calculation-start', params, options: undefined, moves: 0 });
  await vi.waitFor(() => expect(JSON.stringify(page.replies)).toContain('functionsExecutedState'), 10_000);
  expect(page.replies.filter((reply) => reply === 'pong').length).toBeGreaterThan(10);
});
