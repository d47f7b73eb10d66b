import { PAGE_HOST, PAGE_URL } from '../page-origin.ts';
import type { Bounds } from './bounds.ts';

export interface WindowArguments {
  /** The port of the page server. */
  pagePort: number;
  /** Initial window bounds. */
  bounds?: Bounds;
  /** The URL fragment to open, with its "#". */
  fragment?: string;
  headless: boolean;
  /** The name by which the desktop keeps the window apart from the user's own browser windows. */
  windowClass?: string;
  /** Also opens the debugging port, for tools that attach to the running window; 0 lets the browser choose one. */
  debugPort?: number;
}

const DISABLED_FEATURES = [
  'OverlayScrollbars',
  'WindowsScrollingPersonality',
  'FluentScrollbar',
  'FluentOverlayScrollbar',
  'Translate',
  // This feature bypasses the code cache, so the page's scripts would be recompiled at each start.
  'BackgroundResourceFetch',
];

/** Arguments that run the browser as the application's window. */
export function windowArguments(options: WindowArguments): string[] {
  const { pagePort, bounds, fragment = '', headless, windowClass, debugPort } = options;
  return [
    `--host-resolver-rules=MAP ${PAGE_HOST}:80 127.0.0.1:${pagePort}`,
    // Hides the warning bar about the flag above.
    '--test-type',
    // Date fields use their `lang` instead of the system's language.
    '--enable-blink-features=LangAttributeAwareFormControlUI',
    '--disable-pinch',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    ...(bounds ? [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`] : []),
    ...(windowClass ? [`--class=${windowClass}`] : []),
    ...(headless ? ['--screen-info={1920x1080}'] : []),
    ...(debugPort !== undefined ? [`--remote-debugging-port=${debugPort}`] : []),
    `--app=${PAGE_URL}${fragment}`,
  ];
}
