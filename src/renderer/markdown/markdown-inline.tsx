import { createContext, createElement, memo, type ReactNode, use, useState } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { buildNodes, type MarkdownNode } from '#shared/markdown/markdown-nodes';
import { type LinkDefinition, parseInline } from '#shared/markdown/syntax';
import { isWebAddress, linkFromText } from './links.ts';
import { MarkdownComponentsContext } from './markdown-components.ts';
import { MarkdownLinkAnchor } from './markdown-link-anchor.tsx';
import { MathText } from './math-text.tsx';
import { WebAccessContext } from './web-access.ts';

/** The link reference definitions of the enclosing text. */
export const DefinitionsContext = createContext<Record<string, LinkDefinition>>({});

const NO_DEFINITIONS = {};

export function renderInline(nodes: MarkdownNode[]): ReactNode {
  return nodes.map(renderNode);
}

function renderNode(node: MarkdownNode, key: number): ReactNode {
  const { type, tag, content, attrs, children } = node;
  switch (type) {
    case 'inline':
      return <InlineText key={key} source={content} />;
    case 'text':
      return content;
    case 'softbreak':
    case 'hardbreak':
      return <br key={key} />;
    case 'code_inline':
      return <InlineCode key={key} code={content} />;
    case 'math_inline':
      return <MathText key={key} tex={content} />;
    case 'link':
      return (
        <MarkdownLinkAnchor key={key} href={attrs.href!}>
          {renderInline(children)}
        </MarkdownLinkAnchor>
      );
    case 'footnote_mark':
      return <sup key={key}>{content}</sup>;
    case 'image':
      return <Picture key={key} src={attrs.src!} alt={content} title={attrs.title} />;
    default:
      return createElement(tag, { key }, renderInline(children));
  }
}

function InlineCode({ code }: { code: string }) {
  const link = linkFromText(code);
  return link ? (
    <MarkdownLinkAnchor href={link.href}>{link.text}</MarkdownLinkAnchor>
  ) : (
    <code>{visibleText(code)}</code>
  );
}

const InlineText = memo(function InlineText({ source }: { source: string }) {
  // Only text in brackets can refer to a definition, so only that is rendered again when one arrives.
  const definitions = source.includes('[') ? use(DefinitionsContext) : NO_DEFINITIONS;
  return renderInline(buildNodes(parseInline(source, definitions)));
});

/** Sends no referrer, because hosts with hotlink protection would reject the application's origin. */
export function Picture({ src, alt, title }: { src: string; alt: string; title?: string }) {
  const [hasFailed, setFailed] = useState(false);
  const { image } = use(MarkdownComponentsContext);
  const mayRequestWeb = use(WebAccessContext);
  if (/^\s*https?:/i.test(src) && !mayRequestWeb) {
    return <MarkdownLinkAnchor href={src}>{alt || '图片'}</MarkdownLinkAnchor>;
  }
  const custom = image?.({ src, alt, title });
  if (custom !== undefined) return custom;
  return !hasFailed && (isWebAddress(src) || src.startsWith('data:')) ? (
    <img src={src} alt={alt} referrerPolicy="no-referrer" loading="lazy" onError={() => setFailed(true)} />
  ) : (
    <span title={src}>{alt || '图片'}</span>
  );
}
