import type { Token } from 'markdown-it';
import { buildNodes, type MarkdownNode } from '#shared/markdown/markdown-nodes';
import { UNFINISHED } from '#shared/markdown/math-syntax';
import { type LinkDefinition, parseBlocks } from '#shared/markdown/syntax';

export interface MarkdownText {
  nodes: readonly MarkdownNode[];
  /** Link reference definitions by label. */
  definitions: Record<string, LinkDefinition>;
}

/**
 * Incremental parser for streaming text. Only the last block (in a list or table, the last entry) can still change, so
 * only that is reparsed. Earlier nodes keep their identity and don't re-render.
 */
export class MarkdownReader {
  #source = '';
  #isGrowing = false;
  #read: MarkdownText = { nodes: [], definitions: {} };

  /** The final nodes before the tail that is reparsed. */
  #settled: MarkdownText = { nodes: [], definitions: {} };
  #settledLength = 0;
  /** The list or table that the tail continues, and the table header needed to parse the tail on its own. */
  #container?: MarkdownNode;
  #containerHead = '';

  read(source: string, isGrowing: boolean): MarkdownText {
    if (source === this.#source && isGrowing === this.#isGrowing) return this.#read;
    if (!source.startsWith(this.#source)) this.#startOver();
    this.#source = source;
    this.#isGrowing = isGrowing;

    const text = copyOf(this.#containerHead + source.slice(this.#settledLength));
    const { tokens, definitions } = parseBlocks(text, isGrowing, source);
    const nodes = this.#joinContainer(buildNodes(tokens));
    this.#read = {
      nodes: [...this.#settled.nodes, ...nodes],
      definitions: withDefinitions(this.#settled.definitions, definitions, this.#read.definitions),
    };
    this.#settle(text, tokens, nodes, Object.keys(definitions).length > 0);
    return this.#read;
  }

  #startOver(): void {
    this.#settled = { nodes: [], definitions: {} };
    this.#settledLength = 0;
    this.#container = undefined;
    this.#containerHead = '';
  }

  #joinContainer(nodes: MarkdownNode[]): MarkdownNode[] {
    const container = this.#container;
    if (!container) return nodes;
    const [first, ...others] = nodes;
    if (first?.type !== container.type) return [container, ...nodes];
    return [withEntries(container, [...entriesOf(container), ...entriesOf(first)]), ...others];
  }

  #settle(text: string, tokens: Token[], nodes: MarkdownNode[], hasDefinitions: boolean): void {
    const blocks = tokens.filter(({ level, nesting }) => level === 0 && nesting >= 0);
    const lastBlock = blocks.at(-1);
    const last = nodes.at(-1);
    if (!lastBlock || !last) return;
    const entry = lastEntry(tokens, lastBlock);
    const openFrom = lineStart(text, (entry ?? lastBlock).map![0]);
    const length = openFrom - this.#containerHead.length;
    if (length <= 0 || mayJoinItsPredecessor(text, lastBlock)) return;

    // Text after a formula block shares the formula's line range.
    const openCount = blocks.filter(({ map }) => map![0] === lastBlock.map![0]).length;
    let definitions: MarkdownText['definitions'] = {};
    if (hasDefinitions) {
      const before = text.slice(0, openFrom);
      // A link definition's title may follow on the next line.
      if (/\S[^\S\n]*\n$/.test(before)) return;
      definitions = parseBlocks(before, false, this.#source).definitions;
    }
    this.#settled = {
      nodes: [...this.#settled.nodes, ...nodes.slice(0, -openCount)],
      definitions: withDefinitions(this.#settled.definitions, definitions, this.#settled.definitions),
    };
    this.#settledLength += length;
    this.#container = entry && withEntries(last, entriesOf(last).slice(0, -1));
    const headLine = lastBlock.map![0];
    this.#containerHead =
      entry && last.type === 'table' ? text.slice(lineStart(text, headLine), lineStart(text, headLine + 2)) : '';
  }
}

/**
 * A slice of a string refers to all of it. Without a copy, each node would keep the whole answer in memory as it was
 * when the node was read: 60 MB for an answer of 200 KB.
 */
function copyOf(text: string): string {
  return ` ${text}`.slice(1);
}

/**
 * A partial line is ambiguous: "1" may become the next list item, and "***" a rule or part of the paragraph above. An
 * unclosed formula is ambiguous too.
 */
function mayJoinItsPredecessor(text: string, lastBlock: Token): boolean {
  const lastLine = text.slice(text.lastIndexOf('\n') + 1);
  return lastBlock.info === UNFINISHED || /^(?:\P{L}{1,12}|\s*(?:```|~~~).*)$/u.test(lastLine);
}

/** Returns the last entry of a list or table, unless it is the only one. */
function lastEntry(tokens: Token[], { type, map }: Token): Token | undefined {
  const isEntry =
    type === 'table_open'
      ? (token: Token) => token.type === 'tr_open' && token.map![0] > map![0] + 2
      : (token: Token) => token.type === 'list_item_open' && token.level === 1 && token.map![0] > map![0];
  return tokens.findLast((token) => token.map && token.map[0] >= map![0] && isEntry(token));
}

function entriesOf(container: MarkdownNode): MarkdownNode[] {
  return container.type === 'table' ? (container.children[1]?.children ?? []) : container.children;
}

function withEntries(container: MarkdownNode, entries: MarkdownNode[]): MarkdownNode {
  if (container.type !== 'table') return { ...container, children: entries };
  const [head, body] = container.children;
  return { ...container, children: [head!, { ...body!, children: entries }] };
}

function lineStart(text: string, line: number): number {
  const breaks = /\r\n?|\n/g;
  for (let passed = 0; passed < line && breaks.test(text);) passed += 1;
  return breaks.lastIndex;
}

/** The first definition of a label wins. Returns `known` itself if nothing changed, to keep its identity. */
function withDefinitions(
  earlier: Record<string, LinkDefinition>,
  later: Record<string, LinkDefinition>,
  known: Record<string, LinkDefinition>,
): Record<string, LinkDefinition> {
  const all = { ...later, ...earlier };
  const names = Object.keys(all);
  const isKnown =
    names.length === Object.keys(known).length &&
    names.every((name) => all[name]!.href === known[name]?.href && all[name]!.title === known[name]?.title);
  return isKnown ? known : all;
}
