import {
  type ISequenceNode,
  LexerTreeBuilder,
  UpdateDefinedNameController,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { endWithSheet } from '#shared/workbook/formulas/shift-formula';
import type { GridRange } from '#shared/workbook/grid/records';

interface NameUpdater {
  _lexerTreeBuilder: { sequenceNodesBuilder(formula: string): (string | ISequenceNode)[] | undefined };
  /** Returns the names as they read after a command, and as they were. */
  _getUpdateDefinedNameMutations(
    workbook: unknown,
    command: { range?: GridRange },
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

type Reference = ISequenceNode & { nodeType: sequenceNodeType.REFERENCE };
const isReference = (node: string | ISequenceNode): node is Reference =>
  typeof node !== 'string' && node.nodeType === sequenceNodeType.REFERENCE;
const SEPARATOR = '\0';

/**
 * A name such as 单价 (`S1!$A1`) means column A of whichever row it is used in. When cells are inserted, moved or deleted,
 * the grid would change it as if it meant cell A1.
 */
export function keepRelativeNames(services: Injector): void {
  const lexer = services.get(LexerTreeBuilder);
  /* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
  const updater = services.get(UpdateDefinedNameController) as unknown as NameUpdater;
  // The library gets only the references of a name, so that it can't change the rest.
  updater._lexerTreeBuilder = {
    sequenceNodesBuilder: (formula) =>
      lexer
        .sequenceNodesBuilder(formula)
        ?.filter(isReference)
        .flatMap((node) => [{ ...node, token: fixedPart(node.token) }, SEPARATOR]),
  };
  const update = updater._getUpdateDefinedNameMutations.bind(updater);
  updater._getUpdateDefinedNameMutations = (workbook, command) => {
    const { redos, undos } = update(workbook, command);
    for (const [index, { params }] of redos.entries()) {
      const moved = params.formulaOrRefString.split(SEPARATOR);
      const tokens = lexer.sequenceNodesBuilder(undos[index]!.params.formulaOrRefString)!.map((node) => {
        if (typeof node === 'string') return node;
        return isReference(node) ? moveFixedPart(node.token, moved.shift()!) : node.token;
      });
      params.formulaOrRefString = endWithSheet(tokens.join(''), command.range);
    }
    return { redos, undos };
  };
  /* oxlint-enable no-underscore-dangle */
}
