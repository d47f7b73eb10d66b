import { lazyPage } from '../ui/lazy-page.ts';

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
