import { CopyButton } from '../ui/copy-button.tsx';
import { CodeViewer } from './code-viewer.tsx';
import { linkFromText } from './links.ts';
import { MarkdownLinkAnchor } from './markdown-link-anchor.tsx';
import styles from './code-block.module.css';

/** A fenced or indented code block. */
export function CodeBlock({ code, fenceInfo }: { code: string; fenceInfo: string }) {
  const link = linkFromText(code);
  if (link) {
    return (
      <div className={styles.link}>
        <MarkdownLinkAnchor href={link.href}>{link.text}</MarkdownLinkAnchor>
      </div>
    );
  }
  return (
    <div className={styles.block}>
      <div className={styles.head}>
        <span className={styles.language}>{languageName(fenceInfo)}</span>
        <CopyButton text={code} label="复制代码" />
      </div>
      <CodeViewer code={code} fenceInfo={fenceInfo} />
    </div>
  );
}

function languageName(fenceInfo: string): string {
  const [name = ''] = fenceInfo.trim().split(/\s/, 1);
  return /^(?:text|txt|plain|plaintext)$/i.test(name) ? '文本' : name;
}
