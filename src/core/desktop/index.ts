export { createDesktopFeature } from './create-desktop-feature.ts';
export { type TaskNotifications } from './notifications/task-notifications.ts';
export { openDesktop, type Desktop } from './window/desktop.ts';
export { type UiPrefs } from './window/ui-prefs.ts';
