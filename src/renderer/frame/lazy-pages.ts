import { lazy } from 'react';

const loadChatPage = () => import('../chat/chat-page.tsx').then(({ ChatPage: page }) => ({ default: page }));
const loadSettingsPage = () =>
  import('../settings/settings-page.tsx').then(({ SettingsPage: page }) => ({ default: page }));
const loadNetworkDialog = () =>
  import('../settings/network-dialog.tsx').then(({ NetworkDialog: dialog }) => ({ default: dialog }));

/** Code that the first view can do without. */
export const ChatPage = lazy(loadChatPage);
export const SettingsPage = lazy(loadSettingsPage);
export const NetworkDialog = lazy(loadNetworkDialog);

/** Fetches it before the user asks for it, and without keeping him waiting for anything else. */
export function preloadPages(): void {
  requestIdleCallback(() => {
    void loadChatPage();
    void loadSettingsPage();
  });
}
