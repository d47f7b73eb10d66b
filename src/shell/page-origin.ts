/**
 * What the page stores belongs to its origin, so this one stays the same over all starts; the browser is told
 * which port lies behind it today.
 */
export const PAGE_HOST = 'pelvodevu.localhost';
export const PAGE_ORIGIN = `http://${PAGE_HOST}`;
export const PAGE_URL = `${PAGE_ORIGIN}/`;
export const BRIDGE_PATH = '/bridge';
/** The page's global that shows the shell which files it was asked about. */
export const HELD_FILES = 'zarnHeldFiles';
