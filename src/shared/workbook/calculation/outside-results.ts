import type { Injector } from '@univerjs/core';
import {
  ErrorType,
  ErrorValueObject,
  IDefinedNamesService,
  IFormulaCurrentConfigService,
  IFormulaRuntimeService,
  IFunctionService,
} from '@univerjs/engine-formula';
import { hasOutsideReference } from '../grid/changes.ts';
import { UNCERTAIN } from './uncertain-functions.ts';

/** A name, and whether it is called. Names of sheets are left out. */
const WORD = /"[^"]*"|'[^']*'|(?:_xlfn\.)?([\p{L}_][\p{L}\d_.]*)(?![\p{L}\d_.!])(\(?)/giu;
/** The engine doesn't know the file's name, from which many sheets get their own, nor the looks of a cell. */
const FILE_OR_LOOK = /\bCELL\(\s*"(?!(?:address|col|contents|row|type)")/i;

/**
 * Some formulas from a file are beyond the engine: those that refer to other files or to pivot tables, or that call a function
 * that it doesn't know, such as a macro's, or has wrong. Returns what tells whether a formula is one of them.
 */
export function findBeyondEngine(services: Injector, unitId: string): (formula: string) => boolean {
  const functions = services.get(IFunctionService);
  const names = services.get(IDefinedNamesService);
  const readDefinitions = () =>
    new Map(
      Object.values(names.getDefinedNameMap(unitId) ?? {}).map((each) => [
        each.name.toUpperCase(),
        each.formulaOrRefString,
      ]),
    );
  let definitions = readDefinitions();
  names.update$.subscribe(() => (definitions = readDefinitions()));

  const isBeyondEngine = (formula: string, within: string[] = []): boolean => {
    if (hasOutsideReference(formula) || FILE_OR_LOOK.test(formula) || UNCERTAIN.test(formula)) return true;
    // LAMBDA defines functions within the formula.
    const hasOwnFunctions = /\bLAMBDA\(/i.test(formula);
    return Array.from(formula.matchAll(WORD)).some(([, word, isCalled]) => {
      const name = word?.toUpperCase();
      if (!name || within.includes(name)) return false;
      const definition = definitions.get(name);
      if (definition !== undefined) return isBeyondEngine(definition, [...within, name]);
      // The engine has this function, but no pivot tables.
      return isCalled && !hasOwnFunctions && (name === 'GETPIVOTDATA' || !functions.hasExecutor(name));
    });
  };
  return isBeyondEngine;
}

/**
 * Formulas beyond the engine keep the results that the file has, and totals count those. Any other new result is right, also
 * an error. Returns what tells whether a formula is one of them. `onUncertain` is called if a cell whose formula should be
 * computed may keep its result.
 */
export function keepOutsideResults(
  services: Injector,
  unitId: string,
  onUncertain: () => void = () => undefined,
): (formula: string) => boolean {
  const isBeyondEngine = findBeyondEngine(services, unitId);
  const runtime = services.get(IFormulaRuntimeService);
  const config = services.get(IFormulaCurrentConfigService);
  const setResult = runtime.setRuntimeData.bind(runtime);
  runtime.setRuntimeData = (result) => {
    const { currentUnitId, currentSubUnitId, currentRow, currentColumn } = runtime;
    const formula = config.getFormulaData()[currentUnitId]?.[currentSubUnitId]?.[currentRow]?.[currentColumn]?.f;
    const isOutside = formula !== undefined && isBeyondEngine(formula);
    if (isOutside) {
      // The new result is then used only if the cell has none.
      runtime.markExternalReferenceUnavailable();
      onUncertain();
    }
    setResult(isOutside && UNCERTAIN.test(formula) ? ErrorValueObject.create(ErrorType.NA) : result);
  };
  return isBeyondEngine;
}
