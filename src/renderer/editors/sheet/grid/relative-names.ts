import { IDefinedNamesService, SetDefinedNameMutation, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { IMutationInfo } from '@univerjs/presets';
import type { GridParts } from './create-grid.ts';

const LINES = /-(row|col)s?$/;

/**
 * A name such as 单价 (`S1!$A1`) means column A of whichever row it is used in. When rows or columns are inserted, moved or
 * deleted, the grid would change it as if it meant cell A1.
 */
export function keepRelativeNames({ services, workbook }: Pick<GridParts, 'services' | 'workbook'>): void {
  const interceptors = services.get(SheetInterceptorService);
  const names = services.get(IDefinedNamesService);
  const collect = interceptors.onCommandExecute.bind(interceptors);
  interceptors.onCommandExecute = (command) => {
    const { redos, undos, ...more } = collect(command);
    const [, axis] = LINES.exec(command.id) ?? [];
    const isKept = ({ id, params }: IMutationInfo) => {
      if (!axis || id !== SetDefinedNameMutation.id) return true;
      const name = names.getValueById(workbook.getId(), (params as { id: string }).id);
      return !name || (axis === 'row' ? /\$\d/ : /\$[A-Z]/i).test(name.formulaOrRefString);
    };
    return { ...more, redos: redos.filter(isKept), undos: undos.filter(isKept) };
  };
}
