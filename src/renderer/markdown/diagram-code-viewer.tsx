import { Code, Download, Image } from 'lucide-react';
import { type MouseEvent, useEffect, useState } from 'react';
import { openInBrowser } from '../store/open-in-browser.ts';
import { CopyButton } from '../ui/copy-button.tsx';
import { downloadText } from '../ui/download-text.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { CodeFrame } from './code-frame.tsx';
import { detectDiagramKind, type DiagramKind } from './code-languages.ts';
import { CodeViewer } from './code-viewer.tsx';
import { isWebAddress } from './links.ts';
import { renderDiagram } from './render-diagram.ts';
import { toXml } from './svg-xml.ts';
import styles from './diagram-code-viewer.module.css';

const DIAGRAM_RENDER_ERROR = '无法绘制，以下是源码';

/** A diagram or formula from a code block. Shows the code until it is drawn, and when it can't be. */
export function DiagramCodeViewer({ code, language }: { code: string; language: string }) {
  const kind = detectDiagramKind(language)!;
  const { markup, hasFailed } = useDiagram(kind, code);
  const [showsCode, setShowsCode] = useState(false);
  const actions = (
    <>
      {markup && (
        <IconButton
          icon={showsCode ? Image : Code}
          label={showsCode ? '查看图形' : '查看源码'}
          onClick={() => setShowsCode(!showsCode)}
        />
      )}
      {(markup || kind !== 'svg') && (
        <IconButton icon={Download} label="下载" onClick={() => download(kind, code, markup)} />
      )}
      <CopyButton text={code} label="复制代码" />
    </>
  );
  return (
    <CodeFrame language={language} actions={actions}>
      {hasFailed && <div className={styles.error}>{DIAGRAM_RENDER_ERROR}</div>}
      {markup && !showsCode ? (
        <Drawing kind={kind} markup={markup} />
      ) : (
        <CodeViewer code={code} language={language} lineNumbers={false} />
      )}
    </CodeFrame>
  );
}

function useDiagram(kind: DiagramKind, code: string): { markup?: string; hasFailed?: boolean } {
  const key = `${kind}\n${code}`;
  const [result, setResult] = useState<{ key: string; markup?: string; hasFailed?: boolean }>();
  useEffect(() => {
    let isCurrent = true;
    void renderDiagram(kind, code)
      .then(
        (markup) => ({ markup }),
        () => ({ hasFailed: true }),
      )
      .then((outcome) => isCurrent && setResult({ key, ...outcome }));
    return () => void (isCurrent = false);
  }, [kind, code, key]);
  return result?.key === key ? result : {};
}

function Drawing({ kind, markup }: { kind: DiagramKind; markup: string }) {
  const box = { 'data-testid': 'chat-diagram', 'data-kind': kind, className: styles.drawing };
  if (kind === 'math' || kind === 'mermaid') {
    return <div {...box} onClick={openLink} dangerouslySetInnerHTML={{ __html: markup }} />;
  }
  // As an image, foreign SVG can't restyle the page or request anything, whatever the sanitiser missed.
  return (
    <div {...box}>
      <img src={`data:image/svg+xml,${encodeURIComponent(markup)}`} alt="图形" />
    </div>
  );
}

/** A diagram may contain links. A relative one would reload the application or change its route. */
function openLink(event: MouseEvent): void {
  const link = (event.target as Element).closest('a');
  if (!link) return;
  event.preventDefault();
  const href = link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '';
  if (isWebAddress(href)) openInBrowser(href);
}

function download(kind: DiagramKind, code: string, markup: string | undefined): void {
  if (kind === 'math') {
    const escaped = code.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
    // Browsers draw MathML themselves. The rest of the markup needs a style sheet.
    const mathMl = markup && /<math.*<\/math>/s.exec(markup)![0];
    downloadText('formula.html', `<meta charset="utf-8">${mathMl ?? escaped}`, 'text/html');
  } else if (markup) {
    downloadText('diagram.svg', kind === 'mermaid' ? toXml(markup) : markup, 'image/svg+xml');
  } else {
    downloadText('diagram.txt', code, 'text/plain');
  }
}
