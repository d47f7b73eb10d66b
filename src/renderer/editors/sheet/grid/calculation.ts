import {
  FormulaDataModel,
  FormulaExecutedStateType,
  ICalculateFormulaService,
  IDefinedNamesService,
  type ISetFormulaCalculationResultMutation,
  type ISetFormulaCalculationStartMutation,
  SetArrayFormulaDataMutation,
  SetFormulaCalculationNotificationMutation,
  SetFormulaCalculationResultMutation,
  SetFormulaCalculationStartMutation,
  SetFormulaCalculationStopMutation,
  SetTriggerFormulaCalculationStartMutation,
} from '@univerjs/preset-sheets-core';
import { CommandType, ICommandService } from '@univerjs/presets';
import { keepTypedCells } from '#shared/workbook/calculation/typed-cells';
import type {
  CalculationMessage,
  CalculationRequest,
  GridMutation,
} from '#shared/workbook/calculation/worker-protocol';
import type { Table } from '#shared/workbook/grid/table-references';
import { addArrays, followChanges } from './array-results.ts';
import type { GridParts } from './create-grid.ts';

const SYNCED = /^(?:sheet|formula)\./;
const MOVES_CELLS = /^sheet\.mutation\.(?:insert|remove|delete|move)-/;
/** The worker also sends a message while it computes many formulas. One that is silent for so long is stuck in one. */
const MAX_SILENCE_MS = 20_000;

/**
 * Has the formulas computed by a worker, which follows all changes of the workbook. One that is stuck is replaced, and
 * the next calculation includes what it has left out. Returns a function that ends the worker.
 */
export function computeInWorker(
  parts: GridParts,
  readTables: () => Table[],
  onStuck: () => void,
  onUncertain: () => void,
): () => void {
  const { services, workbook } = parts;
  const commands = services.get(ICommandService);
  const changes = followChanges(parts);
  let worker: Worker | undefined = createWorker();
  let hasWorkbook = false;
  /** How often cells have moved. */
  let moves = 0;
  services.get(ICalculateFormulaService).execute = () => Promise.resolve();

  function createWorker(): Worker {
    const created = new Worker(new URL('../../../../workers/sheet-calculation/main.ts', import.meta.url), {
      type: 'module',
    });
    created.addEventListener('message', ({ data }: MessageEvent<CalculationMessage>) => {
      if (data === 'uncertain') onUncertain();
      else if (data !== 'pong') follow(data);
    });
    return created;
  }

  const send = (message: CalculationRequest) => worker?.postMessage(message, []);
  const run = (id: string, params: object | undefined, options?: GridMutation['options']) =>
    commands.syncExecuteCommand(id, params, { ...options, onlyLocal: true, fromSync: true });
  const endCalculation = () =>
    run(SetFormulaCalculationNotificationMutation.id, {
      functionsExecutedState: FormulaExecutedStateType.STOP_EXECUTION,
    });

  function follow({ id, params, options, moves: known }: GridMutation): void {
    if (known !== moves) {
      // These results belong to the places where the formulas were, so they are computed again.
      if (id === SetFormulaCalculationNotificationMutation.id && 'functionsExecutedState' in params!) endCalculation();
      return;
    }
    if (id === SetFormulaCalculationResultMutation.id)
      keepTypedCells(workbook.getWorkbook(), params as ISetFormulaCalculationResultMutation);
    run(id, params, options);
    if (id !== SetArrayFormulaDataMutation.id) return;
    const dirtyRanges = changes.forgetAgain();
    if (dirtyRanges.length > 0) run(SetTriggerFormulaCalculationStartMutation.id, { dirtyRanges });
  }

  function sendWorkbook(): void {
    hasWorkbook = true;
    const names = services.get(IDefinedNamesService).getDefinedNameMap(workbook.getId()) ?? {};
    send({ workbook: workbook.getWorkbook().getSnapshot(), names });
  }

  function sendArrayResults(): void {
    const model = services.get(FormulaDataModel);
    const arrayFormulaRange = model.getArrayFormulaRange();
    const params = { arrayFormulaRange, arrayFormulaCellData: model.getArrayFormulaCellData() };
    send({ id: SetArrayFormulaDataMutation.id, params, options: undefined, moves });
  }

  function replaceIfSilent(): void {
    const asked = worker;
    let isSilent = true;
    asked?.addEventListener('message', () => (isSilent = false), { once: true });
    send('ping');
    setTimeout(() => {
      if (!isSilent || !asked || worker !== asked) return;
      asked.terminate();
      worker = createWorker();
      hasWorkbook = false;
      endCalculation();
      onStuck();
    }, MAX_SILENCE_MS);
  }

  commands.onCommandExecuted(({ id, type, params }, options) => {
    const isOwn = options?.fromSync || options?.applyFormulaCalculationResult;
    if (type !== CommandType.MUTATION || !SYNCED.test(id) || isOwn) return;
    const movesCells = MOVES_CELLS.test(id);
    if (movesCells) moves += 1;
    if (id === SetFormulaCalculationStartMutation.id) {
      if (!hasWorkbook) sendWorkbook();
      send({ tables: readTables() });
      addArrays(parts, (params as ISetFormulaCalculationStartMutation).dirtyRanges);
      sendArrayResults();
      changes.onStart();
    }
    // While the worker computes, it has newer results of array formulas than the window.
    if (!hasWorkbook || id === SetArrayFormulaDataMutation.id) return;
    send({ id, params, options, moves });
    if (!movesCells) return;
    for (const next of [SetFormulaCalculationStopMutation.id, SetTriggerFormulaCalculationStartMutation.id])
      void commands.executeCommand(next, {}, { onlyLocal: true });
  });

  const timer = setInterval(() => hasWorkbook && replaceIfSilent(), MAX_SILENCE_MS);
  return () => {
    clearInterval(timer);
    worker?.terminate();
    worker = undefined;
  };
}
