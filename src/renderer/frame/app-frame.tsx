import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router-dom';
import { useUsageTracking } from '../analytics/index.ts';
import { zarn } from '../bridge/zarn.ts';
import { WindowCopyMenu } from '../copy-menu/context-copy-menu.tsx';
import { CloudDriveAuthHost } from '../files/auth-host.tsx';
import { OverwriteQuestion } from '../files/overwrite-question.tsx';
import { MembershipModal } from '../membership/membership-modal.tsx';
import { Sidebar } from '../sidebar/sidebar.tsx';
import { useAppStore } from '../store/index.ts';
import { SuperLinkHost } from '../super-link/super-link-host.tsx';
import { watchFocusKey } from '../ui/focus-key.ts';
import { Announcements } from './announcements.tsx';
import { DockSlot } from './dock-slot.tsx';
import { FocusKeyHint } from './focus-key-hint.tsx';
import { HealthBanner } from './health-banner.tsx';
import { PageOutlet } from './page-outlet.tsx';
import { PAGE_LINKS, preloadPages, SettingsPage } from './pages.ts';
import { RouteErrorBoundary } from './route-error-boundary.tsx';
import { ChatSendNotice } from './send-notice.tsx';
import { ToastHost } from './toast-host.tsx';
import styles from './app-frame.module.css';

/** Layout for a signed-in user: the sidebar and the current page. */
export function AppFrame() {
  const [isSettingsOpen, setSettingsOpen] = useState(false);
  const { pathname } = useLocation();
  const navigate = useNavigate();

  useUsageTracking(useAppStore, pathname);
  useEffect(preloadPages, []);
  useEffect(watchFocusKey, []);
  useEffect(
    () =>
      zarn.chat.onOpenRequested((conversationId) => {
        // A half-filled form stays open in front of the task.
        if (!document.querySelector('[data-unsaved]')) setSettingsOpen(false);
        void navigate(`/chat/${conversationId}`);
      }),
    [navigate],
  );

  return (
    <div id="app-shell-body" className={styles.frame}>
      <Sidebar pageLinks={PAGE_LINKS} onSettings={() => setSettingsOpen(true)} />
      <main className={`${styles.main} app-main-panel`}>
        <HealthBanner />
        <RouteErrorBoundary path={pathname}>
          <PageOutlet />
        </RouteErrorBoundary>
      </main>
      <DockSlot />
      <WindowCopyMenu />
      <ToastHost />
      <Announcements />
      <FocusKeyHint />
      <ChatSendNotice />
      <CloudDriveAuthHost />
      <OverwriteQuestion />
      <MembershipModal />
      <SuperLinkHost />
      {isSettingsOpen && <SettingsPage onClose={() => setSettingsOpen(false)} />}
    </div>
  );
}
