import { lazy, Suspense } from 'react';
import { CopyButton } from '../ui/copy-button.tsx';
import { CodeFrame } from './code-frame.tsx';
import { detectDiagramKind, fenceLanguage, isTexDocument } from './code-languages.ts';
import { CodeViewer } from './code-viewer.tsx';
import { linkFromText } from './links.ts';
import { MarkdownLinkAnchor } from './markdown-link-anchor.tsx';
import styles from './code-block.module.css';

const DiagramCodeViewer = lazy(async () => ({
  default: (await import('./diagram-code-viewer.tsx')).DiagramCodeViewer,
}));

interface CodeBlockProps {
  code: string;
  fenceInfo: string;
  /** A diagram is shown as code until it is complete. */
  isGrowing?: boolean;
}

/** A fenced or indented code block. */
export function CodeBlock({ code, fenceInfo, isGrowing }: CodeBlockProps) {
  const language = fenceLanguage(fenceInfo);
  const source = (
    <CodeFrame language={language} actions={<CopyButton text={code} label="复制代码" />}>
      <CodeViewer code={code} language={language} lineNumbers={false} className="zarn-markdown-code" />
    </CodeFrame>
  );
  const kind = detectDiagramKind(language);
  if (kind && !isGrowing && !(kind === 'math' && isTexDocument(code))) {
    return (
      <Suspense fallback={source}>
        <DiagramCodeViewer code={code} language={language} />
      </Suspense>
    );
  }
  const link = linkFromText(code);
  if (!link) return source;
  return (
    <div className={styles.link}>
      <MarkdownLinkAnchor href={link.href}>{link.text}</MarkdownLinkAnchor>
    </div>
  );
}
