import { AutoFillRules, AutoFillTools, IAutoFillService } from '@univerjs/preset-sheets-core';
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

function continueNames(names: string[], count: number, onlyStep: number): string[] | undefined {
  const places = names.map((name) => NAMES.indexOf(name));
  const step = names.length > 1 ? stepOf(places, YEAR) : onlyStep;
  if (step === undefined) return undefined;
  return Array.from({ length: count }, (_, index) => NAMES.at((places.at(-1)! + step * (index + 1)) % YEAR)!);
}

/**
 * Continues dragged months, such as 1/1, 2/1 or 一月, 二月. The grid would go on with as many days as were between the
 * dates, and mixes the names with those of another calendar.
 */
export function continueMonths({ services, workbook }: GridParts): void {
  const date1904 = workbook.getWorkbook().getDateSystem() === DateSystem.Date1904;
  const { dateRule } = AutoFillRules;
  services.get(IAutoFillService).registerRule({
    type: RULE,
    priority: dateRule.priority + 1,
    match: (cell, accessor) => dateRule.match(cell, accessor) || (!cell?.f && NAMES.includes(String(cell?.v))),
    isContinue: (previous, cell) => previous.type === RULE && typeof previous.cellData?.v === typeof cell?.v,
    applyFunctions: {
      SERIES(source, count, direction, ...rest) {
        const isBackwards = direction === Direction.UP || direction === Direction.LEFT;
        const cells = isBackwards ? source.data.toReversed() : source.data;
        const values = cells.map((cell) => cell?.v);
        const isNamed = typeof values[0] === 'string';
        const next = isNamed
          ? continueNames(values as string[], count, isBackwards ? -1 : 1)
          : continueDates(values as number[], count, date1904);
        if (!next && !isNamed) return dateRule.applyFunctions!.SERIES!(source, count, direction, ...rest);
        const filled = AutoFillTools.fillCopy(cells, count).map((cell, index) => ({
          ...cell,
          ...(next && { v: next[index] }),
        }));
        return isBackwards ? filled.toReversed() : filled;
      },
    },
  });
}
