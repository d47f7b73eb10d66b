import type { IFormulaCurrentConfigService } from '@univerjs/engine-formula';

/** Returns the name as the sheet has it, and the sheet's id. A formula can write it in other letters. */
export function findSheetByName(
  config: IFormulaCurrentConfigService,
  unitId: string,
  name: string,
): [name: string, id: string] | undefined {
  const sheets = Object.entries(config.getSheetNameMap()[unitId] ?? {});
  return sheets.find(([each]) => each.toLowerCase() === name.toLowerCase());
}
