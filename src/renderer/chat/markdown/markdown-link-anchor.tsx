import type { MouseEvent, ReactNode } from 'react';
import { zarn } from '../../bridge/zarn.ts';
import { useAppStore } from '../../store/index.ts';
import { isWebAddress } from './links.ts';

/** Opens in the user's own browser. */
export function MarkdownLinkAnchor({ href, children }: { href: string; children: ReactNode }) {
  if (!isWebAddress(href)) return <span title={href}>{children}</span>;

  function open(event: MouseEvent): void {
    event.preventDefault();
    zarn.app.openExternal(href).catch(() => useAppStore.getState().showToast('无法打开链接'));
  }

  return (
    <a href={href} title={href} onClick={open} onAuxClick={(event) => event.button === 1 && open(event)}>
      {children}
    </a>
  );
}
