import type { Token } from 'markdown-it';
import { TASK_BOX } from './syntax.ts';

/** A node of the Markdown tree. `type` uses the parser's token names. */
export interface MarkdownNode {
  type: string;
  tag: string;
  /** Plain text, code, a formula, or an image's alt text. */
  content: string;
  /** The info string of a code block. */
  info: string;
  attrs: Record<string, string>;
  children: MarkdownNode[];
  /** Reference links only: the label of the definition. */
  label?: string;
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
      if (token.type === 'list_item_close') readTaskBox(open.at(-1)!.at(-1)!);
    } else if (token.type === 'inline') {
      siblings.push(...buildNodes(token.children ?? []));
    } else {
      const node = buildNode(token);
      siblings.push(node);
      if (token.nesting > 0) open.push(node.children);
    }
  }
  return root;
}

function buildNode({ type, tag, content, info, attrs, meta }: Token): MarkdownNode {
  return {
    type: type.replace(/_open$/, ''),
    tag,
    content,
    info,
    attrs: Object.fromEntries(attrs ?? []),
    children: [],
    ...(meta?.label && { label: meta.label }),
  };
}

/** Moves a leading `[ ]` or `[x]` from the item's text into `isDone`. */
function readTaskBox(item: MarkdownNode): void {
  const text = item.children[0]?.children[0];
  const box = text?.type === 'text' && TASK_BOX.exec(text.content);
  if (!box) return;
  item.isDone = box[1] !== ' ';
  text.content = text.content.slice(box[0].length);
}
