/*
 * Turns a request path into a body and headers, either from the folder of the built page or from a
 * script passed as text. The path is decoded and normalized, then its extension is looked up, and
 * only then is the disk read. A failure at any of these steps gives undefined, which the caller
 * has to answer.
 */
import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';

/**
 * Also decides what can be served: a file whose extension isn't listed counts as absent. The
 * lookup is case-sensitive, so `.PNG` isn't found.
 */
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  // Character maps, fonts and colour profiles of the PDF viewer.
  '.bcmap': 'application/octet-stream',
  '.pfb': 'application/octet-stream',
  '.icc': 'application/vnd.iccprofile',
};

const CONTENT_POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: http: https:",
  'media-src blob:',
  "font-src 'self' data:",
  "worker-src 'self' blob:",
  "frame-src 'none'",
  "frame-ancestors 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

export interface PageFile {
  body: Buffer;
  headers: Record<string, string>;
}

/** Returns the built file for a request path, or undefined if there is none. */
export async function readPageFile(pageDir: string, requestPath: string): Promise<PageFile | undefined> {
  const path = filePath(requestPath);
  const type = path && TYPES[extname(path)];
  if (!type) return undefined;
  const body = await readFile(join(pageDir, path)).catch(() => undefined);
  // A missing file ends here, but an empty one is served, since a Buffer of length 0 is truthy.
  if (!body) return undefined;
  // Asset names contain a content hash.
  const caching = path.startsWith(join('/', 'assets/')) ? 'public, max-age=31536000, immutable' : 'no-cache';
  return {
    body,
    headers: {
      'Content-Type': type,
      'Content-Security-Policy': CONTENT_POLICY,
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'no-referrer',
      'Cache-Control': caching,
    },
  };
}

/** Wraps a script that is not part of the build. */
export function scriptFile(source: string): PageFile {
  const headers = { 'Content-Type': TYPES['.js']!, 'X-Content-Type-Options': 'nosniff', 'Cache-Control': 'no-store' };
  return { body: Buffer.from(source), headers };
}

function filePath(requestPath: string): string | undefined {
  try {
    // Decoding comes first, so that encoded dots are resolved too. With the leading slash, `..`
    // can't climb above the root: `/../etc/hosts` becomes `/etc/hosts`, which is then looked up
    // below the page folder.
    const path = normalize(join('/', decodeURIComponent(requestPath)));
    return path === join('/') ? join('/', 'index.html') : path;
  } catch {
    // A malformed escape such as `%zz` makes `decodeURIComponent` throw.
    return undefined;
  }
}
