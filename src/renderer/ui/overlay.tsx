import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';

/** Renders a menu or tip above everything else. That is outside the page's landmarks, so it needs one of its own. */
export function Overlay({ label, children }: { label: '菜单' | '提示'; children: ReactNode }) {
  return createPortal(
    <div role="region" aria-label={label}>
      {children}
    </div>,
    document.body,
  );
}
