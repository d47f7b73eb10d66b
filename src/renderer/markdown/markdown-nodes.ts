import type { Token } from 'markdown-it';

/** A node of the Markdown tree. `type` uses the parser's token names. */
export interface MarkdownNode {
  type: string;
  tag: string;
  /** Plain text, code, a formula, an image's alt text, or the source of a "bracketed" node. */
  content: string;
  /** The info string of a code block. */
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
    const siblings = open.at(-1)!;
    if (token.nesting < 0) {
      open.pop();
    } else if (token.type === 'inline') {
      const children = buildNodes(token.children ?? []);
      // Text in brackets may turn out to be a reference link, once its definition has arrived.
      if (plainText(children).includes('[')) siblings.push({ ...buildNode(token), type: 'bracketed', children });
      else siblings.push(...children);
    } else {
      const node = buildNode(token);
      siblings.push(node);
      if (token.nesting > 0) open.push(node.children);
    }
  }
  return root;
}

function buildNode({ type, tag, content, info, attrs, children, meta }: Token): MarkdownNode {
  return {
    type: type.replace(/_open$/, ''),
    tag,
    content: type === 'image' ? plainText(buildNodes(children ?? [])) : content,
    info,
    attrs: Object.fromEntries(attrs ?? []),
    children: [],
    ...meta,
  };
}

/** Returns inline content without its markup. */
function plainText(nodes: readonly MarkdownNode[]): string {
  return nodes.map(({ content, children }) => (children.length > 0 ? plainText(children) : content)).join('');
}
