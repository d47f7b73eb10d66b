import { AutoFillRules, AutoFillTools, IAutoFillService, SelectionShapeExtension } from '@univerjs/preset-sheets-core';
import { DateSystem, Direction } from '@univerjs/presets';
import { serialToUtcDate, utcToSerial } from '#shared/workbook/dates';
import type { GridParts } from './create-grid.ts';

const RULE = 'months';
const YEAR = 12;
const LAST_DAY = 31;
/** The one that `Date.UTC` takes for the year 0. */
const FIRST_YEAR = 1900;
const NAMES = '一月 二月 三月 四月 五月 六月 七月 八月 九月 十月 十一月 十二月'.split(' ');

/** Returns the step between numbers that are equally far apart. With a cycle, they start again at 0 after it. */
function stepOf(numbers: number[], cycle?: number): number | undefined {
  const steps = numbers.slice(1).map((number, index) => number - numbers[index]!);
  const [step, ...others] = new Set(cycle ? steps.map((each) => (each + cycle) % cycle) : steps);
  return others.length > 0 ? undefined : step;
}

/** Returns the dates that follow others which are whole months apart. */
export function continueDates(serials: number[], count: number, date1904: boolean): number[] | undefined {
  const dates = serials.map((serial) => serialToUtcDate(serial, date1904));
  const lastDayOf = (month: number) => new Date(Date.UTC(0, month + 1, 0)).getUTCDate();
  const months = dates.map((date) => (date.getUTCFullYear() - FIRST_YEAR) * YEAR + date.getUTCMonth());
  const days = dates.map((date) => date.getUTCDate());
  const step = stepOf(months);
  const isMonthEnd = days.every((day, index) => day === lastDayOf(months[index]!));
  const day = stepOf(days) === 0 ? days[0] : isMonthEnd ? LAST_DAY : undefined;
  if (!step || !day) return undefined;
  return Array.from({ length: count }, (_, index) => {
    const month = months.at(-1)! + step * (index + 1);
    return utcToSerial(Date.UTC(0, month, Math.min(day, lastDayOf(month))), date1904) + (serials.at(-1)! % 1);
  });
}

/** Names that are unequally far apart are repeated. */
function continueNames(names: string[], count: number, onlyStep: number): string[] {
  const places = names.map((name) => NAMES.indexOf(name));
  const step = names.length > 1 ? stepOf(places, YEAR) : onlyStep;
  return Array.from({ length: count }, (_, index) =>
    step === undefined ? names[index % names.length]! : NAMES.at((places.at(-1)! + step * (index + 1)) % YEAR)!,
  );
}

/** Returns what follows on the straight line through several numbers. */
export function continueNumbers(numbers: number[], count: number): number[] | undefined {
  if (numbers.length < 2) return undefined;
  const center = (numbers.length - 1) / 2;
  const mean = numbers.reduce((sum, number) => sum + number) / numbers.length;
  const slope =
    numbers.reduce((sum, number, index) => sum + (index - center) * (number - mean), 0) /
    numbers.reduce((sum, _, index) => sum + (index - center) ** 2, 0);
  return Array.from({ length: count }, (_, index) =>
    Number((mean + slope * (numbers.length + index - center)).toPrecision(15)),
  );
}

type Fill = NonNullable<NonNullable<Parameters<IAutoFillService['registerRule']>[0]['applyFunctions']>['SERIES']>;
type Value = string | number;

/** Fills cells with what `findNext` returns for the dragged ones, or as `fill` does if that is nothing. */
const fillWith =
  (findNext: (values: Value[], count: number, isBackwards: boolean) => Value[] | undefined, fill: Fill): Fill =>
  (source, count, direction, ...rest) => {
    const isBackwards = direction === Direction.UP || direction === Direction.LEFT;
    const cells = isBackwards ? source.data.toReversed() : source.data;
    const values = cells.map((cell) => cell?.v as Value);
    const next = findNext(values, count, isBackwards);
    if (!next) return fill(source, count, direction, ...rest);
    const filled = AutoFillTools.fillCopy(cells, count).map((cell, index) => ({ ...cell, v: next[index]! }));
    return isBackwards ? filled.toReversed() : filled;
  };

const { dateRule, numberRule } = AutoFillRules;
const fillNumbers = numberRule.applyFunctions!.SERIES!;
/** The grid would round to five decimals, and continue 2, 4, 8 with 16. */
numberRule.applyFunctions!.SERIES = fillWith(
  (values, count) => continueNumbers(values.map(Number), count),
  fillNumbers,
);

interface SelectionFrame {
  _targetSelection: object;
  /** The mouse button goes down on the corner that fills cells, or on the border that moves them. */
  _autoFillForPointerdown(event: unknown): void;
  _controlPointerDownHandler(event: unknown): void;
}

/* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
const frame = SelectionShapeExtension.prototype as unknown as SelectionFrame;
for (const name of ['_autoFillForPointerdown', '_controlPointerDownHandler'] as const) {
  const press = frame[name];
  /** Without a movement, the release would fill or overwrite the cells to which something was dragged before. */
  frame[name] = function pressAnew(event) {
    this._targetSelection = { startRow: -1, startColumn: -1, endRow: -1, endColumn: -1 };
    press.call(this, event);
  };
}
/* oxlint-enable no-underscore-dangle */

/**
 * Continues dragged months, such as 1/1, 2/1 or 一月, 二月. The grid would go on with as many days as were between the
 * dates, and mixes the names with those of another calendar.
 */
export function continueMonths({ services, workbook }: GridParts): void {
  const date1904 = workbook.getWorkbook().getDateSystem() === DateSystem.Date1904;
  services.get(IAutoFillService).registerRule({
    type: RULE,
    priority: dateRule.priority + 1,
    match: (cell, accessor) => dateRule.match(cell, accessor) || (!cell?.f && NAMES.includes(String(cell?.v))),
    isContinue: (previous, cell) => previous.type === RULE && typeof previous.cellData?.v === typeof cell?.v,
    applyFunctions: {
      SERIES: fillWith(
        (values, count, isBackwards) =>
          typeof values[0] === 'string'
            ? continueNames(values as string[], count, isBackwards ? -1 : 1)
            : (continueDates(values as number[], count, date1904) ?? continueNumbers(values as number[], count)),
        dateRule.applyFunctions!.SERIES!,
      ),
    },
  });
}
