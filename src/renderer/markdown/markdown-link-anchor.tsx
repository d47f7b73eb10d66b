import { type MouseEvent, type ReactNode, use } from 'react';
import { ChatLinkOpenContext } from './chat-link-context.ts';
import { dockLinkTarget, isWebAddress } from './links.ts';
import { MarkdownComponentsContext } from './markdown-components.ts';
import { openInBrowser } from './open-in-browser.ts';

/** Opens the link through the surrounding page, or else in the user's default browser. */
export function MarkdownLinkAnchor({ href, children }: { href: string; children: ReactNode }) {
  const openInDock = use(ChatLinkOpenContext);
  const { link } = use(MarkdownComponentsContext);
  if (link) return link(href, children);
  const dockTarget = openInDock && dockLinkTarget(href);
  if (!dockTarget && !isWebAddress(href)) return <span title={href}>{children}</span>;

  function open(event: MouseEvent): void {
    event.preventDefault();
    if (dockTarget) openInDock(dockTarget);
    else openInBrowser(href);
  }

  return (
    <a href={href} title={dockTarget ?? href} onClick={open} onAuxClick={(event) => event.button === 1 && open(event)}>
      {children}
    </a>
  );
}
