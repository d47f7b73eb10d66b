import {
  type ISequenceNode,
  LexerTreeBuilder,
  UpdateDefinedNameController,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

interface NameUpdater {
  _lexerTreeBuilder: { sequenceNodesBuilder(formula: string): (string | ISequenceNode)[] | undefined };
  /** Returns the names as they read after a command, and as they were. */
  _getUpdateDefinedNameMutations(
    ...command: unknown[]
  ): Record<'redos' | 'undos', { params: { formulaOrRefString: string } }[]>;
}

/** Takes the sheet, and the column and row of both corners. */
const REFERENCE = /^((?:'(?:[^']|'')*'|[^'!#]*)!)?(\$?[A-Z]+)?(\$?\d+)?(?::(\$?[A-Z]+)?(\$?\d+)?)?$/i;
/** The whole sheet, except for its end, so that lines can still be inserted. */
const SHEET = ['$A', '$1', '$XAA', '$1000000'];

function readReference(reference: string) {
  const [, sheet = '', ...lines]: (string | undefined)[] = REFERENCE.exec(reference.trim()) ?? [];
  const [column, row, lastColumn = column, lastRow = row] = lines;
  const isRelative = lines.some((line) => line && !line.startsWith('$'));
  return { sheet, lines, corners: [column, row, lastColumn, lastRow], isRelative };
}

/** Returns a reference that moves as the lines with "$" do, such as `$B$2:$B$1000000` for `$B$2:$B1`. */
function fixedPart(reference: string): string {
  const { sheet, corners, isRelative } = readReference(reference);
  const [column, row, ...last] = corners.map((line, index) => (line?.startsWith('$') ? line : SHEET[index]));
  return isRelative ? `${sheet}${column}${row}:${last.join('')}` : reference;
}

/** `moved` is the fixed part as it reads now. */
function moveFixedPart(reference: string, moved: string): string {
  const { lines, isRelative } = readReference(reference);
  const { sheet, corners } = readReference(moved);
  if (!isRelative || !corners[0]) return moved;
  const [column, row, ...last] = lines.map((line = '', index) => (line.startsWith('$') ? corners[index] : line));
  return `${sheet}${column}${row}${last.join('') && ':'}${last.join('')}`;
}

const tokenOf = (node: string | ISequenceNode) => (typeof node === 'string' ? node : node.token);

/**
 * A name such as 单价 (`S1!$A1`) means column A of whichever row it is used in. When cells are inserted, moved or deleted,
 * the grid would change it as if it meant cell A1.
 */
export function keepRelativeNames(services: Injector): void {
  const lexer = services.get(LexerTreeBuilder);
  const read = (formula: string, change: (reference: string, index: number) => string) =>
    lexer.sequenceNodesBuilder(formula)?.map((node, index) => {
      if (typeof node === 'string' || node.nodeType !== sequenceNodeType.REFERENCE) return node;
      return { ...node, token: change(node.token, index) };
    });
  /* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
  const updater = services.get(UpdateDefinedNameController) as unknown as NameUpdater;
  updater._lexerTreeBuilder = { sequenceNodesBuilder: (formula) => read(formula, fixedPart) };
  const update = updater._getUpdateDefinedNameMutations.bind(updater);
  updater._getUpdateDefinedNameMutations = (...command) => {
    const { redos, undos } = update(...command);
    for (const [index, { params }] of redos.entries()) {
      const moved = lexer.sequenceNodesBuilder(params.formulaOrRefString)?.map(tokenOf) ?? [];
      const nodes = read(undos[index]!.params.formulaOrRefString, (token, place) =>
        moveFixedPart(token, moved[place]!),
      );
      params.formulaOrRefString = nodes!.map(tokenOf).join('');
    }
    return { redos, undos };
  };
  /* oxlint-enable no-underscore-dangle */
}
