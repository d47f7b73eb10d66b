import { type MouseEvent, type ReactNode, use } from 'react';
import { ChatLinkOpenContext } from './chat-link-context.ts';
import { isWebAddress } from './links.ts';
import { openInBrowser } from './open-in-browser.ts';

/** Opens the link through the surrounding page, or else in the user's default browser. */
export function MarkdownLinkAnchor({ href, children }: { href: string; children: ReactNode }) {
  const openLink = use(ChatLinkOpenContext) ?? openInBrowser;
  if (!isWebAddress(href)) return <span title={href}>{children}</span>;

  function open(event: MouseEvent): void {
    event.preventDefault();
    openLink(href);
  }

  return (
    <a href={href} title={href} onClick={open} onAuxClick={(event) => event.button === 1 && open(event)}>
      {children}
    </a>
  );
}
