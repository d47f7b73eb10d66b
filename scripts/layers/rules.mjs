// Which folder may import which. docs/architecture.md explains the layers.

/** An area of the core imports only areas in later rows. */
const CORE_ROWS = [
  ['app'],
  ['mirror', 'connectors', 'tools'],
  ['chat', 'skills'],
  ['files'],
  ['frameworks', 'previews'],
  ['runtime', 'reports', 'workspaces', 'cron', 'drive', 'desktop', 'updates', 'feedback'],
  ['account'],
  ['turns'],
  ['base'],
];
/** Every folder of the renderer that is neither the frame nor one of these is a feature. */
const RENDERER_FOUNDATION = ['store', 'ui', 'bridge', 'chat-model', 'preferences', 'analytics', 'styles'];
/** The sides that each side may import, besides itself. */
const SIDES = {
  shared: [],
  shell: ['shared'],
  core: ['shell', 'shared'],
  workers: ['shared', 'core', 'shell'],
  renderer: ['shared'],
  dev: ['shared'],
  tests: ['dev', 'shared', 'shell', 'core'],
};

export const isTestCode = (file) => /^tests\/|\.test\.tsx?$|\/testing\//.test(file);

export const runsInBrowser = (file) => /^src\/(renderer|(.*\/)?page)\//.test(file) && !isTestCode(file);

/** The side and the area that a file belongs to, such as "core" and "account". */
export function locate(file) {
  const [top, side, ...rest] = file.split('/');
  if (top !== 'src') return { side: top, area: '' };
  if (side === 'renderer') return { side, area: rest.length > 1 ? rest[0] : 'frame' };
  return { side, area: side === 'core' ? rest[0] : '' };
}

const coreRow = (area) => CORE_ROWS.findIndex((row) => row.includes(area));
const rendererRow = (area) => (area === 'frame' ? 0 : RENDERER_FOUNDATION.includes(area) ? 2 : 1);

/** Returns why the file is in the wrong place, if it is. */
export function checkPlace(file) {
  const { side, area } = locate(file);
  if (!(side in SIDES)) return `"${side}" is not a known side`;
  if (side === 'core' && coreRow(area) < 0) return `the core area "${area}" is in no row`;
}

/** Returns why `file` may not import `target` as `specifier`, if it may not. */
export function checkImport(file, target, specifier) {
  const from = locate(file);
  const to = locate(target);
  if (isTestCode(target) && !isTestCode(file)) return 'only tests import test code';

  if (from.side !== to.side) {
    if (to.side === 'dev') return isTestCode(file) ? undefined : 'product code does not import dev/';
    if (!SIDES[from.side]?.includes(to.side)) return `${from.side} does not import ${to.side}`;
    if (from.side === 'tests') return undefined;
    if (from.side === 'workers') {
      if (to.side === 'core' && to.area !== 'base') return 'a worker imports only the base of the core';
      if (to.side === 'shell') {
        return target.startsWith('src/shell/platform') ? undefined : 'a worker imports only shell/platform';
      }
    }
    return specifier.startsWith('#') ? undefined : `import ${to.side} through #${to.side}`;
  }

  if (from.side === 'core') {
    if (from.area === to.area) return specifier.startsWith('#') ? 'import your own area by relative path' : undefined;
    if (coreRow(to.area) <= coreRow(from.area)) return `${to.area} is not in a row below ${from.area}`;
    // "early" holds what the start needs before the window opens, so that the rest of the area is loaded later.
    const entries = [`#core/${to.area}`, `#core/${to.area}/early`, `#core/${to.area}/testing`];
    if (!entries.includes(specifier)) return `import another area through #core/${to.area}`;
  }
  if (from.side === 'renderer' && rendererRow(to.area) < rendererRow(from.area)) {
    return `${to.area} is in a row above ${from.area}`;
  }
}
