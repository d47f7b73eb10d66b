import { createElement, memo, type ReactNode } from 'react';
import { CodeBlock } from './code-block.tsx';
import { renderInline } from './markdown-inline.tsx';
import type { MarkdownNode } from './markdown-nodes.ts';
import { MathText } from './math-text.tsx';
import styles from './memo-markdown.module.css';

/** The page has a first heading of its own. */
const HEADING_TAGS: Record<string, string> = { h1: 'h2', h2: 'h3', h3: 'h4' };
const FORMULA_LANGUAGES = new Set(['math', 'latex', 'tex', 'katex']);

export const MarkdownBlock = memo(function MarkdownBlock({ node }: { node: MarkdownNode }) {
  const { type, tag, content, info, attrs, children } = node;
  switch (type) {
    case 'paragraph':
      return <p>{renderInline(children)}</p>;
    case 'heading':
      return createElement(HEADING_TAGS[tag] ?? tag, null, renderInline(children));
    case 'ordered_list':
      return <ol start={Number(attrs.start ?? 1)}>{renderBlocks(children)}</ol>;
    case 'list_item':
      return <ListItem node={node} />;
    case 'fence':
    case 'code_block':
      return FORMULA_LANGUAGES.has(info.trim()) ? (
        <MathText tex={content} display />
      ) : (
        <CodeBlock code={content.replace(/\n$/, '')} fenceInfo={info} />
      );
    case 'math_block':
      return <MathText tex={content} display />;
    case 'table':
      return (
        <div className={styles.table}>
          <table>{renderBlocks(children)}</table>
        </div>
      );
    case 'tr':
      return <tr>{children.map(renderCell)}</tr>;
    case 'hr':
      return <hr />;
    default:
      return createElement(tag, null, renderBlocks(children));
  }
});

function renderBlocks(nodes: MarkdownNode[]): ReactNode {
  return nodes.map((node, index) => <MarkdownBlock key={index} node={node} />);
}

function ListItem({ node }: { node: MarkdownNode }) {
  if (node.isDone === undefined) return <li>{renderBlocks(node.children)}</li>;
  return (
    <li className={styles.task}>
      <input type="checkbox" checked={node.isDone} disabled aria-label={node.isDone ? '已完成' : '未完成'} />
      <div>{renderBlocks(node.children)}</div>
    </li>
  );
}

function renderCell({ tag, attrs, children }: MarkdownNode, index: number): ReactNode {
  const textAlign = attrs.style?.replace('text-align:', '');
  return createElement(tag, { key: index, style: textAlign && { textAlign } }, renderInline(children));
}
