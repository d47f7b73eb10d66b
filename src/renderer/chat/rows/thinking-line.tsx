import { useEffect, useRef, useState } from 'react';
import { nextThinkingWindow } from './thinking-window.ts';
import styles from './thinking-row.module.css';

/** Long enough to read a line. */
const LINE_MS = 1600;

/** Shows the agent's reasoning one full line at a time. */
export function ThinkingLine({ text }: { text: string }) {
  const box = useRef<HTMLSpanElement>(null);
  const latestText = useRef(text);
  const [shown, setShown] = useState({ line: '', shownLength: 0 });

  useEffect(() => {
    latestText.current = text;
  }, [text]);

  useEffect(() => {
    const context = document.createElement('canvas').getContext('2d')!;
    const timer = setInterval(() => {
      context.font = getComputedStyle(box.current!).font;
      const width = box.current!.clientWidth;
      const measure = (part: string) => context.measureText(part).width;
      setShown((before) => nextThinkingWindow(latestText.current, before.shownLength, width, measure) ?? before);
    }, LINE_MS);
    return () => clearInterval(timer);
  }, []);

  return (
    <span ref={box} className={styles.line}>
      <span key={shown.shownLength}>{shown.line}</span>
    </span>
  );
}
