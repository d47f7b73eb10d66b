import { memo, useEffect, useRef, useState } from 'react';
import { type ColouredText, colourCode } from './code-colours.ts';
import { codeLanguage } from './code-languages.ts';
import styles from './code-viewer.module.css';

interface CodeViewerProps {
  code: string;
  /** The info string after the opening fence. */
  fenceInfo: string;
}

/** Highlighted code. Rendered in chunks of lines, so that streaming code re-renders only the last chunk. */
export function CodeViewer({ code, fenceInfo }: CodeViewerProps) {
  const colours = useColours(code, codeLanguage(fenceInfo));
  return (
    <pre className={`${styles.code} zarn-code-viewer`} tabIndex={0} aria-label="代码">
      <code>
        {splitIntoChunks(code).map((text, index) => (
          <CodeChunk key={index} text={text} colours={colours[index]} />
        ))}
      </code>
    </pre>
  );
}

const CodeChunk = memo(function CodeChunk({ text, colours }: { text: string; colours?: ColouredText[][] }) {
  if (!colours) return <span className={styles.chunk}>{text}</span>;
  return (
    <span className={styles.chunk}>
      {text.split('\n').map((line, index) => (
        <span key={index}>
          {index > 0 && '\n'}
          {isColoured(colours[index], line) ? colours[index].map(renderColoured) : line}
        </span>
      ))}
    </span>
  );
});

function renderColoured({ text, color }: ColouredText, index: number) {
  return color ? (
    <span key={index} style={{ color }}>
      {text}
    </span>
  ) : (
    text
  );
}

/** The line may have changed since it was highlighted. */
function isColoured(colours: ColouredText[] | undefined, line: string): colours is ColouredText[] {
  return colours?.map(({ text }) => text).join('') === line;
}

const CHUNK_LINES = 40;
const MAX_COLOURED_LENGTH = 60_000;
/** Debounce for highlighting code that is still streaming. */
const DEBOUNCE_MS = 120;

function splitIntoChunks(code: string): string[] {
  const chunks: string[] = [];
  for (let start = 0, end = 0; end >= 0; start = end + 1) {
    end = start - 1;
    for (let line = 0; line < CHUNK_LINES && (line === 0 || end >= 0); line += 1) end = code.indexOf('\n', end + 1);
    chunks.push(code.slice(start, end < 0 ? undefined : end));
  }
  return chunks;
}

function useColours(code: string, language: string | undefined): ColouredText[][][] {
  const [colours, setColours] = useState<ColouredText[][][]>([]);
  const isGrowing = useRef(false);

  useEffect(() => {
    if (!language || code.length > MAX_COLOURED_LENGTH) return;
    const unmounted = new AbortController();
    const pause = isGrowing.current ? DEBOUNCE_MS : 0;
    isGrowing.current = true;
    const timer = setTimeout(async () => {
      const lines = await colourCode(code, language, unmounted.signal);
      const count = Math.ceil(lines.length / CHUNK_LINES);
      setColours(Array.from({ length: count }, (_, i) => lines.slice(i * CHUNK_LINES, (i + 1) * CHUNK_LINES)));
    }, pause);
    return () => {
      clearTimeout(timer);
      unmounted.abort();
    };
  }, [code, language]);

  return colours;
}
