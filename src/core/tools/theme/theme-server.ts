/*
 * Wraps the theme routes in a TCP tool server that loads their module only when the first call
 * arrives.
 */
import { ToolServer } from '#core/base';
import type { ThemeDeps, createThemeRoutes } from './theme-routes.ts';

const PROXY_UNAVAILABLE = 'THEME_PROXY_UNAVAILABLE';

/** Lets skills deploy themes to the account's phones and tablets without seeing its credentials. */
export function createThemeServer(deps: ThemeDeps, token: () => string) {
  let routes: Promise<ReturnType<typeof createThemeRoutes>> | undefined;
  const server = new ToolServer({
    tag: '[theme-pipe]',
    tcp: true,
    log: deps.log,
    token,
    errors: {
      notReady: [PROXY_UNAVAILABLE, '主题代理未就绪，请稍后重试'],
      badToken: ['THEME_TOKEN_INVALID', '主题代理鉴权失败'],
      internal: [PROXY_UNAVAILABLE, '主题代理内部错误'],
    },
    errorFields: { ok: false },
    async handle(call) {
      // The promise itself is stored, so calls that arrive during the import share one set of
      // routes and one device cache.
      routes ??= import('./theme-routes.ts').then((module) => module.createThemeRoutes(deps));
      return (await routes).handle(call);
    },
  });
  // Before the first call there is nothing to reset, and the module isn't loaded for it.
  return { server, reset: async () => (await routes)?.reset() };
}
