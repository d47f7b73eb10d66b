import type { Token } from 'markdown-it';
import { plainText } from './readable-text.ts';

/** A node of the Markdown tree. `type` uses the parser's token names. */
export interface MarkdownNode {
  type: string;
  tag: string;
  /** Plain text, code, a formula, an image's alt text, or the source of an "inline" node, which has no children. */
  content: string;
  /** The info string of a code block, the number of a list item, or the sign after the numbers of a list. */
  info: string;
  attrs: Record<string, string>;
  children: MarkdownNode[];
  /** Code blocks only: whether the code is still streaming. */
  isGrowing?: boolean;
  /** Task list items only. */
  isDone?: boolean;
}

export function buildNodes(tokens: readonly Token[]): MarkdownNode[] {
  const root: MarkdownNode[] = [];
  const open = [root];
  for (const token of tokens) {
    if (token.nesting < 0) {
      open.pop();
      continue;
    }
    const node = buildNode(token);
    open.at(-1)!.push(node);
    if (token.nesting > 0) open.push(node.children);
  }
  return root;
}

function buildNode({ type, tag, content, info, markup, attrs, children, meta }: Token): MarkdownNode {
  return {
    type: type.replace(/_open$/, ''),
    tag,
    content: type === 'image' ? plainText(children ?? []) : content,
    info: type === 'ordered_list_open' ? markup : info,
    attrs: Object.fromEntries(attrs ?? []),
    children: [],
    ...meta,
  };
}
