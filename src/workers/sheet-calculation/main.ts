// Computes the sheet editor's formulas in a copy of its workbook, so that a long calculation can't freeze the window.
import {
  CommandType,
  ICommandService,
  type IWorkbookData,
  LocaleType,
  LogLevel,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/core';
import {
  IDefinedNamesService,
  type ISetFormulaCalculationResultMutation,
  Interpreter,
  SetFormulaCalculationResultMutation,
  UniverFormulaEnginePlugin,
} from '@univerjs/engine-formula';
import { UniverSheetsPlugin } from '@univerjs/sheets/worker';
import { keepOutsideResults } from '#shared/workbook/calculation/outside-results';
import { repairEngine } from '#shared/workbook/calculation/repair-engine';
import { keepTypedCells } from '#shared/workbook/calculation/typed-cells';
import type { CalculationMessage, CalculationRequest } from '#shared/workbook/calculation/worker-protocol';
import type { Table } from '#shared/workbook/grid/table-references';

const univer = new Univer({ locale: LocaleType.ZH_CN, logLevel: LogLevel.SILENT });
univer.registerPlugin(UniverSheetsPlugin, { onlyRegisterFormulaRelatedMutations: true });
univer.registerPlugin(UniverFormulaEnginePlugin);
// oxlint-disable-next-line no-underscore-dangle -- This is how the library hands out its services.
const services = univer.__getInjector();
const commands = services.get(ICommandService);
const reply = (message: CalculationMessage) => postMessage(message);
let moves = 0;
let tables: Table[] = [];

const LIFE_SIGN_MS = 1000;
/** The engine answers only after every 500 formulas, so with slow ones it would seem to be stuck in one. */
function showProgress(): void {
  const interpreter = services.get(Interpreter);
  const execute = interpreter.execute.bind(interpreter);
  let shownAt = performance.now();
  interpreter.execute = (node) => {
    if (performance.now() - shownAt >= LIFE_SIGN_MS) {
      shownAt = performance.now();
      reply('pong');
    }
    return execute(node);
  };
}

addEventListener('message', ({ data }: MessageEvent<CalculationRequest>) => {
  if (data === 'ping') {
    reply('pong');
  } else if ('workbook' in data) {
    const workbook = univer.createUnit<IWorkbookData, Workbook>(UniverInstanceType.UNIVER_SHEET, data.workbook);
    const unitId = workbook.getUnitId();
    // Changes also arrive here while formulas are computed.
    commands.beforeCommandExecuted(({ id, params }) => {
      if (id === SetFormulaCalculationResultMutation.id)
        keepTypedCells(workbook, params as ISetFormulaCalculationResultMutation);
    });
    services.get(IDefinedNamesService).registerDefinedNames(unitId, data.names);
    repairEngine(services, () => tables);
    let isCertain = true;
    keepOutsideResults(services, unitId, () => {
      if (isCertain) reply('uncertain');
      isCertain = false;
    });
    showProgress();
  } else if ('tables' in data) {
    ({ tables } = data);
  } else {
    ({ moves } = data);
    // What can't change a result is unknown here.
    if (commands.hasCommand(data.id))
      commands.syncExecuteCommand(data.id, data.params, { ...data.options, fromSync: true });
  }
});

commands.onCommandExecuted(({ id, type, params }, options) => {
  if (type === CommandType.MUTATION && id.startsWith('formula.') && !options?.fromSync)
    reply({ id, params, options, moves });
});
