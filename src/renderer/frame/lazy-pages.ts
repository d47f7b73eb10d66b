import { type ComponentType, createElement, lazy, useState } from 'react';

/** Code that the first view can do without. */
export const [ChatPage, loadChatPage] = lazyPage(async () => (await import('../chat/chat-page.tsx')).ChatPage);
export const [SettingsPage, loadSettingsPage] = lazyPage(
  async () => (await import('../settings/settings-page.tsx')).SettingsPage,
);
export const [NetworkDialog] = lazyPage(async () => (await import('../settings/network-dialog.tsx')).NetworkDialog);

/** Fetches it before the user asks for it, and without keeping him waiting for anything else. */
export function preloadPages(): void {
  requestIdleCallback(() => {
    void loadChatPage();
    void loadSettingsPage();
  });
}

/** A page whose code is there is drawn at once; `lazy` alone would leave a gap before its first time. */
function lazyPage<P extends object>(load: () => Promise<ComponentType<P>>) {
  let loaded: ComponentType<P> | undefined;
  const fetchPage = async () => ({ default: (loaded ??= await load()) });
  const LatePage: ComponentType<P> = lazy(fetchPage);
  function Page(props: P) {
    const [Drawn] = useState(() => loaded ?? LatePage);
    return createElement(Drawn, props);
  }
  return [Page, fetchPage] as const;
}
