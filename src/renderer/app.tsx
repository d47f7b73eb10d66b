import { useEffect } from 'react';
import { HashRouter, Navigate, Route, Routes, useLocation } from 'react-router-dom';
import { CloseGuard } from './desktop/close-guard.tsx';
import { PickerHost } from './desktop/picker-host.tsx';
import { AppFrame } from './frame/app-frame.tsx';
import { PAGES } from './frame/pages.ts';
import { RouteErrorBoundary } from './frame/route-error-boundary.tsx';
import { HomePage } from './home/home-page.tsx';
import { LoginPage } from './login/login-page.tsx';
import { ReloginPrompt } from './login/relogin-prompt.tsx';
import { useAuthStore } from './store/index.ts';
import { ignoreLatePresses } from './ui/late-presses.ts';
import { returnFocusAfterClicks } from './ui/resting-focus.ts';
import { returnFocusWhenEnabled } from './ui/returned-focus.ts';

export function App() {
  const phase = useAuthStore((state) => state.status?.phase);
  useEffect(returnFocusWhenEnabled, []);
  useEffect(ignoreLatePresses, []);
  useEffect(returnFocusAfterClicks, []);
  // Render nothing until the sign-in state is known, to avoid flashing the wrong page.
  if (!phase) return null;
  const isSignedIn = phase === 'authenticated';
  return (
    // Every streamed chunk would interrupt a transition and delay navigation by seconds.
    <HashRouter useTransitions={false}>
      {/* For errors outside the pages, such as in a dialog. A page has a boundary of its own. */}
      <RouteErrorBoundary>
        <Routes>
          <Route path="/login" element={isSignedIn ? <Navigate to="/" replace /> : <LoginPage />} />
          <Route element={isSignedIn ? <AppFrame /> : <Navigate to="/login" replace />}>
            <Route index element={<NewTask />} />
            {PAGES.map(({ path, Page }) => (
              <Route key={path} path={path} element={<Page />} />
            ))}
            <Route path="*" element={<Navigate to="/" replace />} />
          </Route>
        </Routes>
      </RouteErrorBoundary>
      <ReloginPrompt />
      <CloseGuard />
      <PickerHost />
    </HashRouter>
  );
}

/** Remounts on each navigation to refocus the composer. */
function NewTask() {
  return <HomePage key={useLocation().key} />;
}
