import { type Log, formatError } from '#core/base';
import type { AreaHandlers } from '#shared/bridge/contract';
import { SerialQueue } from '#shared/lib/async';
import type { ShellWindow, WindowPlacement } from '#shell';
import {
  authorizeLayout,
  clampBoundsToDevuArea,
  initialWindowLayout,
  isWindowVisibleOnAnyDisplay,
  loginLayout,
  workAreaFor,
} from './layout.ts';
import type { SavedWindowState, UiPrefs } from './ui-prefs.ts';

export interface MainWindowDeps {
  window: Pick<ShellWindow, 'getPlacement' | 'getDisplays' | 'setBounds' | 'setState' | 'close' | 'watch'>;
  prefs: Pick<UiPrefs, 'setWindowState'>;
  /** The window state saved by the previous run. */
  saved: SavedWindowState | undefined;
  log: Pick<Log, 'warn'>;
  onMaximizeChanged(isMaximized: boolean): void;
}

const SAVE_DELAY_MS = 500;

export class MainWindow {
  readonly #deps: MainWindowDeps;
  readonly #layoutChanges = new SerialQueue();
  /** The bounds the user chose. The login layouts don't overwrite them. */
  #normalState: SavedWindowState | undefined;
  #loginWindowActive = true;
  #isMaximized = false;
  #saveTimer: NodeJS.Timeout | undefined;

  constructor(deps: MainWindowDeps) {
    this.#deps = deps;
    this.#normalState = deps.saved;
    // The shell already reports a window that fails to open.
    deps.window.watch((placement) => this.#observe(placement)).catch(() => undefined);
  }

  readonly handlers: AreaHandlers<'window'> = {
    // The browser keeps the system's title bar around the page.
    isFrameless: () => false,
    isMaximized: async () => (await this.#deps.window.getPlacement()).state === 'maximized',
    toggleMaximize: async (maximize) => {
      const { window } = this.#deps;
      const target = maximize ?? (await window.getPlacement()).state !== 'maximized';
      return (await window.setState(target ? 'maximized' : 'normal')) === 'maximized';
    },
    minimize: async () => {
      await this.#deps.window.setState('minimized');
    },
    close: () => this.#deps.window.close(),
  };

  /**
   * Sizes the window for the login page or the authorization page. With both flags false, restores the bounds that the
   * user last chose.
   */
  async setLoginWindow(login: boolean, authorize = false): Promise<void> {
    try {
      await this.#layoutChanges.run(() =>
        login || authorize ? this.#showLoginLayout(login) : this.#showNormalLayout(),
      );
    } catch (error) {
      this.#deps.log.warn(`[window] 窗口布局切换失败: ${formatError(error)}`);
    }
  }

  async dispose(): Promise<void> {
    if (this.#saveTimer) await this.#persistWindowState();
  }

  async #showLoginLayout(login: boolean): Promise<void> {
    const { window } = this.#deps;
    this.#loginWindowActive = true;
    if (this.#normalState) this.#normalState = { ...this.#normalState, isMaximized: false };
    const { bounds } = await window.getPlacement();
    const workArea = workAreaFor(bounds, await window.getDisplays());
    await window.setBounds(login ? loginLayout(workArea) : authorizeLayout(workArea));
  }

  async #showNormalLayout(): Promise<void> {
    if (!this.#loginWindowActive) return;
    const { window } = this.#deps;
    const displays = await window.getDisplays();
    const state = this.#normalState;
    if (state && isWindowVisibleOnAnyDisplay(state.bounds, displays)) {
      await window.setBounds(clampBoundsToDevuArea(state.bounds, workAreaFor(state.bounds, displays)));
      if (state.isMaximized) await window.setState('maximized');
    } else {
      const { bounds } = await window.getPlacement();
      await window.setBounds(initialWindowLayout(workAreaFor(bounds, displays)));
    }
    this.#loginWindowActive = false;
    this.#observe(await window.getPlacement());
  }

  #observe({ bounds, state }: WindowPlacement): void {
    if (state !== 'normal' && state !== 'maximized') return;
    const isMaximized = state === 'maximized';
    if (isMaximized !== this.#isMaximized) this.#deps.onMaximizeChanged(isMaximized);
    this.#isMaximized = isMaximized;
    if (this.#loginWindowActive) return;
    // While maximized, keep the bounds to restore to.
    this.#normalState = { bounds: (isMaximized && this.#normalState?.bounds) || bounds, isMaximized };
    clearTimeout(this.#saveTimer);
    this.#saveTimer = setTimeout(() => void this.#persistWindowState(), SAVE_DELAY_MS);
  }

  async #persistWindowState(): Promise<void> {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    if (!this.#normalState || this.#loginWindowActive) return;
    // Failing to save the window position isn't worth reporting.
    await this.#deps.prefs.setWindowState(this.#normalState).catch(() => undefined);
  }
}
