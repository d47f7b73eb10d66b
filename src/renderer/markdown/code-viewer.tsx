import { memo, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { type ColouredText, colourCode } from './code-colours.ts';
import { type CodeLanguage, resolveCodeLanguage, shouldHighlightCode } from './code-languages.ts';
import styles from './code-viewer.module.css';

interface CodeViewerProps {
  code: string;
  path?: string;
  /** The language that a Markdown fence names. */
  language?: string;
  lineNumbers?: boolean;
  className?: string;
  ariaLabel?: string;
}

/** Highlighted code. Rendered in chunks of lines, so that streaming code re-renders only the last chunk. */
export function CodeViewer(props: CodeViewerProps) {
  const { path, language: markdownClass, lineNumbers = true, className = '', ariaLabel = '代码预览' } = props;
  // Windows programs often write a byte-order mark.
  const code = props.code.replace(/^\uFEFF/, '');
  const language = resolveCodeLanguage({ code, path, markdownClass });
  const isHighlighted = language !== undefined && shouldHighlightCode(code);
  const colours = useColours(code, isHighlighted ? language : undefined);
  const chunks = useMemo(() => splitIntoChunks(code.replaceAll('\r\n', '\n')), [code]);
  return (
    <div
      className={`${styles.viewer} zarn-code-viewer ${lineNumbers ? 'zarn-code-viewer-numbered' : ''} ${className}`}
      role="group"
      aria-label={ariaLabel}
      tabIndex={0}
      data-reading
      data-language={language ?? 'text'}
      data-highlighted={isHighlighted}
    >
      <pre className="zarn-code-pre">
        {chunks.map((text, index) => (
          <CodeChunk
            key={index}
            text={text}
            colours={colours[index]}
            firstNumber={lineNumbers ? index * CHUNK_LINES + 1 : undefined}
            isCode={!path || language !== undefined}
            isLast={index === chunks.length - 1}
            isFar={index >= NEAR_CHUNKS}
          />
        ))}
      </pre>
    </div>
  );
}

interface CodeChunkProps {
  text: string;
  colours?: ColouredText[][];
  /** Undefined without line numbers. */
  firstNumber?: number;
  /** In other texts, invisible characters are harmless and common. */
  isCode: boolean;
  isLast: boolean;
  isFar: boolean;
}

const CodeChunk = memo(function CodeChunk({ text, colours, firstNumber, isCode, isLast, isFar }: CodeChunkProps) {
  const [isDrawn, setDrawn] = useState(!isFar || !firstNumber);
  if (!isDrawn) {
    const drawNearView = (chunk: HTMLElement | null) =>
      chunk?.addEventListener('contentvisibilityautostatechange', (event) => {
        if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) setDrawn(true);
      });
    return (
      <span ref={drawNearView} className={styles.chunk}>
        {isLast ? text : `${text}\n`}
      </span>
    );
  }

  // The copied text runs as it is, not as it looks.
  const lines = (isCode ? visibleText(text) : text).split('\n');
  return (
    <span className={styles.chunk}>
      {lines.map((line, index) => (
        <span key={index} className="zarn-code-line">
          {firstNumber && (
            <span className="zarn-code-line-number" aria-hidden>
              {firstNumber + index}
            </span>
          )}
          <span className="zarn-code-line-content">{renderLine(line, colours?.[index])}</span>
          {(!isLast || index < lines.length - 1) && '\n'}
        </span>
      ))}
    </span>
  );
});

function renderLine(line: string, colours: ColouredText[] | undefined): ReactNode {
  const tokens = isColoured(colours, line) ? colours : undefined;
  if (line.length <= SEGMENT_LENGTH) return tokens?.map(renderColoured) ?? line;
  return splitIntoSegments(tokens ?? Array.from(line.match(SEGMENTS)!, (content) => ({ content }))).map(
    (segment, index) => (
      <span key={index} className={styles.segment}>
        {segment.map(renderColoured)}
      </span>
    ),
  );
}

function renderColoured({ content, color, fontStyle = 0 }: ColouredText, index: number) {
  if (!color && fontStyle <= 0) return content;
  const when = (flag: number, value: string) => (fontStyle > 0 && fontStyle & flag ? value : undefined);
  const font = { fontStyle: when(1, 'italic'), fontWeight: when(2, 'bold'), textDecoration: when(4, 'underline') };
  return (
    <span key={index} style={{ color, ...font }}>
      {content}
    </span>
  );
}

/** The line may have changed since it was highlighted. */
function isColoured(colours: ColouredText[] | undefined, line: string): colours is ColouredText[] {
  return colours?.map(({ content }) => content).join('') === line;
}

/**
 * The browser takes minutes to lay out a line of a megabyte, such as a minified file. So long lines are divided, and only
 * the visible segments are laid out.
 */
const SEGMENT_LENGTH = 2000;
const SEGMENTS = new RegExp(`[^]{1,${SEGMENT_LENGTH}}`, 'gu');

function splitIntoSegments(tokens: ColouredText[]): ColouredText[][] {
  const segments: ColouredText[][] = [];
  let length = SEGMENT_LENGTH;
  for (const token of tokens) {
    if (length >= SEGMENT_LENGTH) {
      segments.push([]);
      length = 0;
    }
    segments.at(-1)!.push(token);
    length += token.content.length;
  }
  return segments;
}

const CHUNK_LINES = 40;
/** Lines after these get their elements only near the view: those of a million lines would take half a minute. */
const NEAR_CHUNKS = 250;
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

function useColours(code: string, language: CodeLanguage | undefined): ColouredText[][][] {
  const [coloured, setColoured] = useState<{ language: CodeLanguage; chunks: ColouredText[][][] }>();
  const isGrowing = useRef(false);

  useEffect(() => {
    if (!language) return;
    const unmounted = new AbortController();
    const pause = isGrowing.current ? DEBOUNCE_MS : 0;
    isGrowing.current = true;
    const timer = setTimeout(async () => {
      const lines = await colourCode(code, language, unmounted.signal);
      const count = Math.ceil(lines.length / CHUNK_LINES);
      const chunks = Array.from({ length: count }, (_, i) => lines.slice(i * CHUNK_LINES, (i + 1) * CHUNK_LINES));
      setColoured({ language, chunks });
    }, pause);
    return () => {
      clearTimeout(timer);
      unmounted.abort();
    };
  }, [code, language]);

  return coloured && coloured.language === language ? coloured.chunks : [];
}
