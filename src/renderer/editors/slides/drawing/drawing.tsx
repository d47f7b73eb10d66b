/*
 * Shows a drawing made outside React inside a `div` that React leaves empty. An effect draws,
 * attaches the result and disposes of it before the next drawing or on unmount.
 */
import type { SlideHandle } from '@aiden0z/pptx-renderer';
import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import styles from './drawing.module.css';

interface DrawingProps {
  /** The drawing is made anew whenever this changes. */
  version: unknown;
  draw(): SlideHandle | undefined;
  transform: string;
  /** Whether links and videos can be clicked. */
  isLive?: boolean;
}

export function Drawing({ version, draw, transform, isLive = false }: DrawingProps) {
  const ref = useRef<HTMLDivElement>(null);
  // Calls the latest `draw` without making it a dependency, so a new function alone doesn't cause
  // a redraw.
  const drawLatest = useEffectEvent(draw);
  useLayoutEffect(() => {
    const host = ref.current!;
    let handle: SlideHandle | undefined;
    try {
      handle = drawLatest();
    } catch (error) {
      // A failed drawing leaves its place empty instead of breaking the editor.
      console.warn('[slide-editor] 元素绘制失败:', error);
    }
    if (!handle) return undefined;
    // Unless the drawing is live, its links can be neither followed nor focused.
    for (const link of isLive ? [] : handle.element.querySelectorAll('a, [tabindex], [title]')) {
      for (const name of ['href', 'tabindex', 'role', 'title']) link.removeAttribute(name);
    }
    // Pictures arrive later, and without a text alternative.
    void handle.ready.then(() => host.querySelectorAll('img:not([alt])').forEach((img) => img.setAttribute('alt', '')));
    host.append(handle.element);
    return () => {
      handle.dispose();
      host.replaceChildren();
    };
  }, [version, isLive]);
  const className = `${styles.drawing} ${isLive ? styles.live : ''}`;
  return <div ref={ref} className={className} style={{ transform }} data-zarn-pptx-content />;
}
