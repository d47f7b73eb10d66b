declare module 'fast-formula-parser' {
  export interface Position {
    row: number;
    col: number;
    sheet: string;
    /** The formula was entered for a whole array. */
    isArray?: boolean;
  }

  export interface Context {
    position: Position;
    /** Returns the value or the rows of values that a reference names, and anything else unchanged. */
    retrieveRef(valueOrReference: unknown): unknown;
  }

  type Corner = { row?: number | null; col?: number | null };

  interface Config {
    functions: Record<string, (...args: unknown[]) => unknown>;
    functionsNeedContext: Record<string, (context: Context, ...args: unknown[]) => unknown>;
    onVariable(name: string): unknown;
    onCell(reference: Position): unknown;
    onRange(reference: { sheet: string; from: Corner; to: Corner }): unknown[][];
  }

  export default class FormulaParser {
    static FormulaError: new (code: string) => Error & { error: string };
    constructor(config: Config);
    /** The parser's operators. */
    utils: {
      applyInfix(left: unknown, operator: string, right: unknown): unknown;
      applyPrefix(signs: string[], value: unknown): unknown;
      applyPostfix(value: unknown, sign: '%'): unknown;
    };
    /** The functions whose arguments stay references. */
    funsNeedContextAndNoDataRetrieve: string[];
    retrieveRef(valueOrReference: unknown): unknown;
    parse(formula: string, position: Position, allowReturnArray: boolean): unknown;
  }
}
