import { PAGE_HOST, PAGE_URL } from '../page-origin.ts';
import type { Bounds } from './bounds.ts';

export interface WindowArguments {
  /** The port on which the page is served today. */
  pagePort: number;
  /** Where the window appears. */
  bounds?: Bounds;
  headless: boolean;
  /** Also opens the debugging port, for tools that attach to the running window; 0 lets the browser choose one. */
  debugPort?: number;
}

const DISABLED_FEATURES = [
  'OverlayScrollbars',
  'WindowsScrollingPersonality',
  'FluentScrollbar',
  'FluentOverlayScrollbar',
  'Translate',
  // With it the browser compiles the page's scripts anew at each start and passes over what it has kept of them.
  'BackgroundResourceFetch',
];

/** Makes a browser the application's window. */
export function windowArguments({ pagePort, bounds, headless, debugPort }: WindowArguments): string[] {
  return [
    `--host-resolver-rules=MAP ${PAGE_HOST}:80 127.0.0.1:${pagePort}`,
    // Hides the bar that warns of the rule above.
    '--test-type',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    ...(bounds ? [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`] : []),
    ...(headless ? ['--screen-info={1920x1080}'] : []),
    ...(debugPort !== undefined ? [`--remote-debugging-port=${debugPort}`] : []),
    `--app=${PAGE_URL}`,
  ];
}
