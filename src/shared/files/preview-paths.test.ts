/*
 * Checks how typed addresses and paths become URLs, and which kind of preview a path gets.
 */
import { expect, test } from 'vitest';
import { previewKind } from './preview-kinds.ts';
import { normalizePreviewUrl } from './preview-paths.ts';

// A host with a port looks like a scheme, so "example.com:8443/a" must not be refused as "ftp:"
// is. In paths, "#" and "%" are escaped, or they would be read as URL syntax.
test.each([
  [' HTTPS://example.com/a b ', 'HTTPS://example.com/a b'],
  ['example.com:8443/a', 'https://example.com:8443/a'],
  ['localhost:3000', 'http://localhost:3000'],
  ['my-app.localhost:5179', 'http://my-app.localhost:5179'],
  ['vm:5179/a', 'http://vm:5179/a'],
  ['10.0.0.2:80/a', 'http://10.0.0.2:80/a'],
  ['localhost.example.com', 'https://localhost.example.com'],
  ['C:\\a b\\#1%.html', 'file:///C:/a%20b/%231%25.html'],
  ['\\\\server\\share\\a.html', 'file://server/share/a.html'],
  ['/tmp/一.html', 'file:///tmp/%E4%B8%80.html'],
  ['JavaScript:1', undefined],
  ['ftp://example.com', undefined],
  [' ', undefined],
])('the URL of "%s" is %s', (text, expected) => {
  expect(normalizePreviewUrl(text)).toBe(expected);
});

// Quotes and upper case must not hide the extension.
test.each([
  ['https://example.com/a.png', 'browser'],
  ['"C:\\报告.DOCX"', 'office'],
  ['file:///tmp/a.mp4', 'media'],
  ['a.tar.gz', 'unsupported'],
  ['a.constructor', 'text'],
])('%s opens as %s', (path, expected) => {
  expect(previewKind(path)).toBe(expected);
});
