/** Page storage is tied to the origin, so the host is constant. The browser maps it to the server's current port. */
export const PAGE_HOST = 'pelvodevu.localhost';
export const PAGE_ORIGIN = `http://${PAGE_HOST}`;
export const PAGE_URL = `${PAGE_ORIGIN}/`;
export const BRIDGE_PATH = '/bridge';
/** Name of the page global through which the shell reads the files of pending calls. */
export const HELD_FILES = 'zarnHeldFiles';
