import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope } from '#core/base';
import { isFields } from '#shared/lib/fields';
import type { Bounds } from '#shell';

/** The user may still be moving the window. */
const WINDOW_DELAY_MS = 500;

export interface SavedWindowState {
  bounds: Bounds;
  isMaximized: boolean;
}

interface UserPrefs {
  lastDirectory?: string;
  lastAttachmentDirectory?: string;
  telemetryEnabled?: boolean;
}

interface UiPrefsFile extends UserPrefs {
  windowState?: SavedWindowState;
  /** The user who gets the preferences that an earlier version kept in the computer's file. */
  heir?: string;
}

const FORMAT = { initial: (): UiPrefsFile => ({}), parse: parsePrefs };

/** UI preferences: the window's for this computer, the others for the signed-in user. */
export class UiPrefs implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  readonly #computer: StateFile<UiPrefsFile>;
  #user: { key: string; file: StateFile<UiPrefsFile> } | undefined;

  constructor(dataDir: string, log: Pick<Log, 'warn'>) {
    this.#log = log;
    this.#computer = this.#fileIn(dataDir);
  }

  async enter({ key, root }: UserScope): Promise<void> {
    this.#user = { key, file: this.#fileIn(root) };
    await this.#userPrefs().catch(() => undefined);
  }

  async leave(): Promise<void> {
    const user = this.#user;
    this.#user = undefined;
    await user?.file.close();
  }

  async getLastDirectory(): Promise<string | undefined> {
    return (await this.#user?.file.open())?.lastDirectory?.trim() || undefined;
  }

  async getLastAttachmentDirectory(): Promise<string | undefined> {
    return (await this.#user?.file.open())?.lastAttachmentDirectory?.trim() || undefined;
  }

  setLastDirectory(dir: string): void {
    if (dir.trim()) this.#note({ lastDirectory: dir.trim() });
  }

  setLastAttachmentDirectory(dir: string): void {
    if (dir.trim()) this.#note({ lastAttachmentDirectory: dir.trim() });
  }

  async getWindowState(): Promise<SavedWindowState | undefined> {
    return (await this.#computer.open()).windowState;
  }

  setWindowState(windowState: SavedWindowState): void {
    this.#computer.note((prefs) => ({ ...prefs, windowState }), WINDOW_DELAY_MS);
  }

  /** Without a user, nobody has agreed. While their choice can't be read, it may be "off". */
  async getTelemetryEnabled(): Promise<boolean> {
    const prefs = await this.#userPrefs().catch(() => ({ telemetryEnabled: false }));
    return prefs.telemetryEnabled ?? true;
  }

  async setTelemetryEnabled(telemetryEnabled: boolean): Promise<void> {
    await this.#userPrefs();
    await this.#user?.file.change((prefs) => ({ ...prefs, telemetryEnabled }));
  }

  async close(): Promise<void> {
    await Promise.all([this.#computer.close(), this.leave()]);
  }

  /** Rejects without a user, or if their preferences can't be read. */
  async #userPrefs(): Promise<UserPrefs> {
    if (!this.#user) throw new Error('请先登录');
    const { key, file } = this.#user;
    // Recorded before the copy, so that nobody else gets one if the application is killed.
    const shared = await this.#computer.change((prefs) => {
      const hasFormer = Object.keys(prefs).some((name) => name !== 'windowState');
      return hasFormer && !prefs.heir ? { ...prefs, heir: key } : prefs;
    });
    if (shared.heir === key) {
      const { heir: _heir, windowState: _window, ...former } = shared;
      await file.change((own) => ({ ...former, ...own }));
      await this.#computer.change(({ windowState }) => (windowState ? { windowState } : {}));
    }
    return file.read();
  }

  #fileIn(folder: string): StateFile<UiPrefsFile> {
    const texts = { readFailure: '界面偏好读取失败', writeFailure: '界面偏好保存失败' };
    return new StateFile(join(folder, 'ui-prefs.json'), FORMAT, { log: this.#log, ...texts });
  }

  #note(change: UserPrefs): void {
    this.#user?.file.note((prefs) => ({ ...prefs, ...change }));
  }
}

/** Drops unknown keys and values of the wrong type. */
function parsePrefs(value: unknown): UiPrefsFile | undefined {
  if (!isFields(value)) return undefined;
  const { lastDirectory, lastAttachmentDirectory, windowState, telemetryEnabled, heir } = value;
  return {
    ...(typeof lastDirectory === 'string' && { lastDirectory }),
    ...(typeof lastAttachmentDirectory === 'string' && { lastAttachmentDirectory }),
    ...(isWindowState(windowState) && { windowState }),
    ...(typeof telemetryEnabled === 'boolean' && { telemetryEnabled }),
    ...(typeof heir === 'string' && { heir }),
  };
}

export function isWindowState(value: unknown): value is SavedWindowState {
  const { bounds, isMaximized } = Object(value) as { bounds?: unknown; isMaximized?: unknown };
  const { x, y, width, height } = Object(bounds) as Record<string, unknown>;
  return (
    typeof isMaximized === 'boolean' &&
    [x, y, width, height].every(Number.isFinite) &&
    (width as number) > 0 &&
    (height as number) > 0
  );
}
