import { use } from 'react';
import { CopyButton } from '../ui/copy-button.tsx';
import { lazyComponent } from '../ui/lazy-component.ts';
import { CodeFrame } from './code-frame.tsx';
import { detectDiagramKind, fenceLanguage, isTexDocument } from './code-languages.ts';
import { CodeViewer } from './code-viewer.tsx';
import { linkFromText } from './links.ts';
import { MarkdownLinkAnchor } from './markdown-link-anchor.tsx';
import { mayNameAddress, WebAccessContext } from './web-access.ts';
import styles from './code-block.module.css';

const DiagramCodeViewer = lazyComponent(
  async () => (await import('./diagram-code-viewer.tsx')).DiagramCodeViewer,
  Source,
);

interface CodeBlockProps {
  code: string;
  fenceInfo: string;
  /** A diagram is shown as code until it is complete. */
  isGrowing?: boolean;
}

/** A fenced or indented code block. */
export function CodeBlock({ code, fenceInfo, isGrowing }: CodeBlockProps) {
  const language = fenceLanguage(fenceInfo);
  const kind = detectDiagramKind(language);
  const mayRequestWeb = use(WebAccessContext);
  const isCode =
    (kind === 'math' && isTexDocument(code)) || (kind === 'plantuml' && !mayRequestWeb && mayNameAddress(code));
  if (kind && !isGrowing && !isCode) {
    return <DiagramCodeViewer code={code} language={language} />;
  }
  const link = linkFromText(code);
  if (!link) return <Source code={code} language={language} />;
  return (
    <div className={styles.link}>
      <MarkdownLinkAnchor href={link.href}>{link.text}</MarkdownLinkAnchor>
    </div>
  );
}

function Source({ code, language }: { code: string; language: string }) {
  return (
    <CodeFrame language={language} actions={<CopyButton text={code} label="复制代码" />}>
      <CodeViewer code={code} language={language} lineNumbers={false} className="zarn-markdown-code" />
    </CodeFrame>
  );
}
