import type { MouseEvent, ReactNode } from 'react';
import { zarn } from '../../bridge/zarn.ts';
import { showToast } from '../../store/index.ts';
import { isWebAddress } from './links.ts';

/** Opens the link in the user's default browser. */
export function MarkdownLinkAnchor({ href, children }: { href: string; children: ReactNode }) {
  if (!isWebAddress(href)) return <span title={href}>{children}</span>;

  function open(event: MouseEvent): void {
    event.preventDefault();
    zarn.app.openExternal(href).catch(() => showToast('无法打开链接'));
  }

  return (
    <a href={href} title={href} onClick={open} onAuxClick={(event) => event.button === 1 && open(event)}>
      {children}
    </a>
  );
}
