import { type IUnitRange, type Injector, Rectangle } from '@univerjs/core';
import {
  ICalculateFormulaService,
  IFormulaCurrentConfigService,
  IFormulaDependencyGenerator,
  type IFormulaDependencyTree,
  IFormulaRuntimeService,
} from '@univerjs/engine-formula';
import { indexCalls } from './repair-functions.ts';

type Call = IFormulaDependencyTree['addressFunctionNodes'][number];

/* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
interface DependencySearch {
  _dependencyTreeCache: Map<number, IFormulaDependencyTree>;
  /** Finds the cells that calls such as `OFFSET(A1,B1,1)` stand for. It would compute B1 first, but in a wrong order. */
  _calculateListByFunctionRefNode(trees: IFormulaDependencyTree[]): Promise<void>;
  _getRangeListByFunctionRefNode(calls: Call[], columns: number, rows: number): Promise<IUnitRange[]>;
  _getTreeNode(tree: IFormulaDependencyTree): Call;
  _getAddressFunctionNodeList(formula: Call): Call[];
  /** Finds the other cells that the formula reads. */
  _getRangeListByNode(formula: { node: Call; refOffsetX: number; refOffsetY: number }): Promise<IUnitRange[]>;
  /** Returns the formulas that a change affects directly, and forgets which ranges the formulas read. */
  _getUpdateTreeListAndMakeDependency(): IFormulaDependencyTree[];
  /** Returns the formulas to compute, the first one last. */
  generate(withModel?: boolean): Promise<IFormulaDependencyTree[]>;
}

interface Calculation {
  /** Takes the formulas from the end of the list. Each one is computed before the next step. */
  _getCalculationSteps(trees: IFormulaDependencyTree[]): AsyncGenerator<unknown, void>;
}

/**
 * To find the order of calculation, the engine links each formula with all others that it reads. Thousands of formulas
 * such as `F9/SUM(F:F)` would make millions of links, which takes minutes.
 *
 * Neither an unknown formula nor any that reads its cell is computed.
 */
export function orderWithoutLinks(services: Injector, isUnknown: IsUnknown): void {
  const search = services.get(IFormulaDependencyGenerator) as unknown as DependencySearch;
  const calculation = services.get(ICalculateFormulaService) as unknown as Calculation;
  const runtime = services.get(IFormulaRuntimeService);
  const config = services.get(IFormulaCurrentConfigService);
  let order: ReturnType<typeof orderFormulas> | undefined;
  let count = 0;

  const enter = (tree: IFormulaDependencyTree) =>
    runtime.setCurrent(tree.row, tree.column, tree.rowCount, tree.columnCount, tree.subUnitId, tree.unitId);
  const findRanges: Search['findRanges'] = (tree, call) => {
    enter(tree);
    return search._getRangeListByFunctionRefNode([call], tree.refOffsetX, tree.refOffsetY);
  };
  const findIndexCalls: Search['findIndexCalls'] = async (tree) => {
    enter(tree);
    const { refOffsetX, refOffsetY } = tree;
    const node = search._getTreeNode(tree);
    indexCalls.areSearched = true;
    try {
      const calls = search._getAddressFunctionNodeList(node);
      return { calls, ranges: await search._getRangeListByNode({ node, refOffsetX, refOffsetY }) };
    } finally {
      indexCalls.areSearched = false;
    }
  };
  const isChanged: Search['isChanged'] = ({ unitId, sheetId, range }) =>
    config
      .getDirtyRanges()
      .some((each) => each.unitId === unitId && each.sheetId === sheetId && Rectangle.intersects(each.range, range));

  search._calculateListByFunctionRefNode = () => Promise.resolve();
  const findChanged = search._getUpdateTreeListAndMakeDependency.bind(search);
  search._getUpdateTreeListAndMakeDependency = () => {
    const formulas = Array.from(search._dependencyTreeCache.values(), (tree) => ({
      tree,
      ranges: [...tree.rangeList],
    }));
    count = formulas.length;
    order = orderFormulas(formulas, new Set(findChanged()), { isUnknown, findRanges, findIndexCalls, isChanged });
    // Leaves the engine nothing to link.
    return [];
  };

  const findNext = async () => {
    const { value: trees } = await order!.next();
    if (!trees) return [];
    // The engine knows the length of the first list only, and its progress bar would be full too early.
    runtime.setTotalFormulasToCalculate(count);
    runtime.clearCircularReferenceCells(trees);
    for (const { cycleGroup, unitId, subUnitId, row, column } of trees) {
      if (!cycleGroup) continue;
      runtime.enableCycleDependency();
      runtime.getUnitData()[unitId]?.[subUnitId]?.realDeleteValue(row, column);
    }
    return trees.toReversed();
  };
  const generate = search.generate.bind(search);
  search.generate = async (withModel) => {
    await generate(withModel);
    return findNext();
  };
  const takeSteps = calculation._getCalculationSteps.bind(calculation);
  calculation._getCalculationSteps = async function* takeAllSteps(first) {
    try {
      for (let trees = first; trees.length > 0; trees = await findNext()) yield* takeSteps(trees);
    } finally {
      // It holds all formulas, which take much memory.
      order = undefined;
    }
  };
}
/* oxlint-enable no-underscore-dangle */

/** Tells which formulas to leave without a result. */
export type IsUnknown = (formula: string, isCircular: boolean) => boolean;

interface Search {
  isUnknown: IsUnknown;
  /** Returns the cells that a call stands for. What its arguments read must be computed. */
  findRanges(tree: IFormulaDependencyTree, call: Call): Promise<IUnitRange[]>;
  /** Returns what the formula reads if `INDEX(C:C,ROW()-1)` doesn't read all of C:C, and its calls. */
  findIndexCalls(tree: IFormulaDependencyTree): Promise<{ ranges: IUnitRange[]; calls: Call[] }>;
  isChanged(range: IUnitRange): boolean;
}

/** Positions in a list of formulas. */
type Span = readonly [start: number, end: number];

interface Formula {
  tree: IFormulaDependencyTree;
  place: Place;
  position: number;
  /** The formulas that it reads. */
  reads: Span[];
  /** Those that return further cells which it reads, the inner ones first. */
  calls: Call[];
  /** Whether INDEX is one of them. */
  hasIndexCalls?: true;
  /** One of these, or the number of the visit while the formulas that it reads are visited. */
  mark: number;
  /** The lowest mark that was found from here. */
  lowest: number;
}

const INDEX = /\bINDEX\(/i;

const UNVISITED = 0;
const UNKNOWN = 1e9;
const TO_COMPUTE = UNKNOWN + 1;
const UNCHANGED = TO_COMPUTE + 1;

/**
 * Returns the formulas that are changed or read changed ones, each after those that it reads. Circular references are
 * next to each other, and marked as a group.
 *
 * What `OFFSET(A1,B1,1)` reads is known only when B1 is, so the formulas come in several lists. Each has to be computed
 * before the next one is asked for. A circular reference is looked at again, as `INDEX(C:C,ROW()-1)` in column C reads
 * only one cell.
 *
 * This is Tarjan's algorithm. It needs no links, as the formulas in a range of cells are next to each other in a list,
 * and `FormulaList` finds the next one to visit there.
 */
async function* orderFormulas(
  sources: { tree: IFormulaDependencyTree; ranges: IUnitRange[] }[],
  changed: Set<IFormulaDependencyTree>,
  { isUnknown, findRanges, findIndexCalls, isChanged }: Search,
): AsyncGenerator<IFormulaDependencyTree[], undefined> {
  const sheets = new Map<string, number>();
  const formulas = sources.map(({ tree }): Formula => {
    const key = `${tree.unitId}/${tree.subUnitId}`;
    if (!sheets.has(key)) sheets.set(key, sheets.size);
    // Those of conditional formats and the like are in no cell.
    const place: Place = [tree.formulaId ? -1 : sheets.get(key)!, tree.column, tree.row];
    return { tree, place, position: 0, reads: [], calls: tree.addressFunctionNodes, mark: UNVISITED, lowest: 0 };
  });
  const list = new FormulaList(formulas);
  const addRanges = ({ reads }: Formula, ranges: IUnitRange[]) => {
    for (const { unitId, sheetId, range } of ranges) {
      const sheet = sheets.get(`${unitId}/${sheetId}`);
      if (sheet !== undefined) reads.push(...list.find(sheet, range));
    }
  };
  for (const [index, { ranges }] of sources.entries()) addRanges(formulas[index]!, ranges);

  let ordered: IFormulaDependencyTree[] = [];
  const path: Formula[] = [];
  const unfinished: Formula[] = [];
  let visits = 0;
  const visit = (formula: Formula) => {
    visits += 1;
    list.mark(formula, visits);
    formula.lowest = visits;
    path.push(formula);
    unfinished.push(formula);
  };
  const finish = (group: Formula[], isCircular: boolean) => {
    for (const formula of group) list.mark(formula, UNCHANGED);
    const isReading = (mark: number) => group.some(({ reads }) => list.lowest(reads)?.mark === mark);
    if (group.some(({ tree }) => isUnknown(tree.formula, isCircular)) || isReading(UNKNOWN)) {
      for (const formula of group) list.mark(formula, UNKNOWN);
      return;
    }
    if (!group.some(({ tree }) => changed.has(tree)) && !isReading(TO_COMPUTE)) return;
    for (const formula of group) {
      list.mark(formula, TO_COMPUTE);
      formula.tree.cycleGroup = isCircular ? String(group[0]!.tree.treeId) : undefined;
      ordered.push(formula.tree);
    }
  };
  const starts = [...formulas];
  for (const first of starts) {
    if (first.mark === UNVISITED) visit(first);
    for (let formula = path.at(-1); formula; formula = path.at(-1)) {
      const next = list.lowest(formula.reads);
      if (next?.mark === UNVISITED) {
        visit(next);
        continue;
      }
      // In a circular reference, or if an argument is unknown, there is nothing to find.
      const call = !next || next.mark > UNKNOWN ? formula.calls.shift() : undefined;
      if (call) {
        if (ordered.length > 0) yield ordered;
        ordered = [];
        const ranges = await findRanges(formula.tree, call);
        if (ranges.some(isChanged)) changed.add(formula.tree);
        addRanges(formula, ranges);
        continue;
      }
      path.pop();
      if (next) formula.lowest = Math.min(formula.lowest, next.mark);
      const reader = path.at(-1);
      if (reader) reader.lowest = Math.min(reader.lowest, formula.lowest);
      if (formula.lowest !== formula.mark) continue;

      const group = unfinished.splice(unfinished.lastIndexOf(formula));
      const isCircular =
        group.length > 1 || formula.reads.some(([start, end]) => formula.position >= start && formula.position < end);
      const withIndex = group.filter((each) => isCircular && !each.hasIndexCalls && INDEX.test(each.tree.formula));
      if (withIndex.length === 0) {
        finish(group, isCircular);
        continue;
      }
      for (const each of withIndex) {
        const { ranges, calls } = await findIndexCalls(each.tree);
        Object.assign(each, { reads: [], calls, hasIndexCalls: true });
        addRanges(each, ranges);
      }
      for (const each of group) {
        list.mark(each, UNVISITED);
        starts.push(each);
      }
    }
  }
  if (ordered.length > 0) yield ordered;
  return undefined;
}

type Place = readonly [sheet: number, column: number, row: number];

const comparePlaces = (a: Place, b: Place) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2];

/** Formulas by sheet, column and row. */
class FormulaList {
  private readonly formulas: Formula[];
  /** A binary tree. Each node is the formula with the lowest mark below it, and the leaves are the list. */
  private readonly nodes: Formula[];

  constructor(formulas: Formula[]) {
    this.formulas = formulas.toSorted((a, b) => comparePlaces(a.place, b.place));
    for (const [position, formula] of this.formulas.entries()) formula.position = position;
    this.nodes = [...this.formulas, ...this.formulas];
    for (let index = formulas.length - 1; index > 0; index -= 1) this.updateNode(index);
  }

  /** Returns the formulas in a range of cells. Ranges such as A:A have no first and last row. */
  find(sheet: number, { startRow, startColumn, endRow, endColumn }: IUnitRange['range']): Span[] {
    const spans: Span[] = [];
    let column = startColumn || 0;
    while (!(column > endColumn)) {
      const start = this.search([sheet, column, startRow || 0]);
      const next = this.formulas[start]?.place;
      if (next?.[0] !== sheet) break;
      if (next[1] === column) {
        const end = this.search([sheet, column, Number.isNaN(endRow) ? Infinity : endRow + 1]);
        if (end > start) spans.push([start, end]);
        column += 1;
      } else column = next[1];
    }
    return spans;
  }

  mark(formula: Formula, mark: number): void {
    formula.mark = mark;
    for (let index = (formula.position + this.formulas.length) >> 1; index > 0; index >>= 1) this.updateNode(index);
  }

  /** Returns the formula with the lowest mark. */
  lowest(spans: Span[]): Formula | undefined {
    let found: Formula | undefined;
    const compare = (formula: Formula) => {
      if (!found || formula.mark < found.mark) found = formula;
    };
    for (const span of spans) {
      let start = span[0] + this.formulas.length;
      let end = span[1] + this.formulas.length;
      for (; start < end; start >>= 1, end >>= 1) {
        if (start % 2 === 1) compare(this.nodes[start++]!);
        if (end % 2 === 1) compare(this.nodes[--end]!);
      }
    }
    return found;
  }

  /** Returns the position of the first formula at the place or after it. */
  private search(place: Place): number {
    let [start, end] = [0, this.formulas.length];
    while (start < end) {
      const middle = (start + end) >> 1;
      if (comparePlaces(this.formulas[middle]!.place, place) < 0) start = middle + 1;
      else end = middle;
    }
    return start;
  }

  private updateNode(index: number): void {
    const [left, right] = [this.nodes[2 * index]!, this.nodes[2 * index + 1]!];
    this.nodes[index] = right.mark < left.mark ? right : left;
  }
}
