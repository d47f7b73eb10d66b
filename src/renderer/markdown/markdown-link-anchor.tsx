import { createContext, type MouseEvent, type ReactNode, use } from 'react';
import { requestMembershipModal } from '../membership/membership-modal.tsx';
import { showToast } from '../store/index.ts';
import { openInBrowser } from '../store/open-in-browser.ts';
import { requestSuperLinkCard } from '../super-link/super-link-host.tsx';
import { ChatLinkOpenContext } from './chat-link-context.ts';
import { dockLinkTarget, isWebAddress, resolveChatLinkAction, superLinkQrTarget } from './links.ts';
import { MarkdownComponentsContext } from './markdown-components.ts';

const SUPERLINK_SELVANE_ONLY_HINT = '该链接仅支持在 Selvane 设备上打开';

/** A picture or code that is a link of its own may stand in the text of another one. */
const IsInLinkContext = createContext(false);

/** A link of an answer. It opens a dialog, a dock tab or the user's default browser, depending on its address. */
export function MarkdownLinkAnchor({ href, children }: { href: string; children: ReactNode }) {
  const openInDock = use(ChatLinkOpenContext);
  const { link } = use(MarkdownComponentsContext);
  if (use(IsInLinkContext)) return children;
  if (link) return link(href, children);
  const action = resolveChatLinkAction(href);
  const dockTarget = openInDock && dockLinkTarget(href);
  const opensDialog = action === 'superlink' || action === 'membership';
  if (!opensDialog && !dockTarget && !isWebAddress(href)) return <span title={href}>{children}</span>;

  function open(event: MouseEvent): void {
    event.preventDefault();
    if (action === 'superlink') openSuperLink(href, event.currentTarget.textContent.trim());
    else if (action === 'membership') requestMembershipModal();
    else if (dockTarget) openInDock(dockTarget);
    else openInBrowser(href);
  }

  return (
    <a
      href={href}
      title={dockTarget ?? href}
      data-copy-text={dockTarget ?? href}
      onClick={open}
      onAuxClick={(event) => event.button === 1 && open(event)}
    >
      <IsInLinkContext value>{children}</IsInLinkContext>
    </a>
  );
}

function openSuperLink(href: string, title: string): void {
  const qrContent = superLinkQrTarget(href);
  if (qrContent) requestSuperLinkCard({ title: title || '打开链接', qrContent });
  else showToast(SUPERLINK_SELVANE_ONLY_HINT, 2400);
}
