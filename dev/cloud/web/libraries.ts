import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { createRequire } from 'node:module';
import { dirname, extname, join } from 'node:path';

/** The installed packages whose released files the sample pages load, from "libraries/PACKAGE/FILE". */
const PACKAGES = ['antd', 'element-plus', 'vue', 'tinymce', 'handsontable', 'todomvc-app-css'];
export const LIBRARIES = 'libraries/';
const REACT = `${LIBRARIES}react.js`;

const TYPES: Record<string, string> = { '.css': 'text/css', '.js': 'text/javascript', '.svg': 'image/svg+xml' };
const packages = createRequire(import.meta.url);

/** Serves a file of a library. `name` begins with "libraries/". */
export async function serveLibrary(name: string, response: ServerResponse): Promise<void> {
  const [, library = '', ...path] = name.split('/');
  const isAllowed = PACKAGES.includes(library) && !path.includes('..');
  try {
    if (name !== REACT && !isAllowed) throw new Error(`unknown library: ${name}`);
    const body =
      name === REACT
        ? await (react ??= bundleReact())
        : await readFile(join(dirname(packages.resolve(`${library}/package.json`)), ...path));
    response.writeHead(200, { 'Content-Type': TYPES[extname(name)] ?? 'application/octet-stream' }).end(body);
  } catch (error) {
    response.writeHead(404).end(String(error));
  }
}

let react: Promise<string> | undefined;

/** React has no release for script tags any more, and Ant Design's release expects its global variables. */
async function bundleReact(): Promise<string> {
  const { build } = await import('esbuild');
  const contents = `
    window.React = require('react');
    window.ReactDOM = { ...require('react-dom'), ...require('react-dom/client') };
    window.dayjs = require('dayjs');`;
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: dirname(packages.resolve('react/package.json')) },
    bundle: true,
    write: false,
    define: { 'process.env.NODE_ENV': '"production"' },
  });
  return outputFiles[0]!.text;
}
