import type { IExecutionOptions, IWorkbookData } from '@univerjs/core';
import type { IDefinedNameMapItem } from '@univerjs/engine-formula';
import type { Table } from '../grid/table-references.ts';

/** A change of the workbook, or a step of the calculation. */
export interface GridMutation {
  id: string;
  params: object | undefined;
  options: IExecutionOptions | undefined;
  /** How often cells had moved in the window before it. */
  moves: number;
}

/**
 * What the sheet editor sends to the worker that computes its formulas. The workbook comes first, and the tables as they are
 * then before each calculation.
 */
export type CalculationRequest =
  | 'ping'
  | GridMutation
  | { workbook: IWorkbookData; names: IDefinedNameMapItem }
  | { tables: Table[] };
/** "uncertain" tells that some results may be old, or not those of other programs. */
export type CalculationMessage = 'pong' | 'uncertain' | GridMutation;
