import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope } from '#core/base';
import { defined, type EveryField, isFields, stringOf } from '#shared/lib/fields';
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
}

const FORMAT = { initial: (): UiPrefsFile => ({}), parse: parsePrefs };
const USER_FORMAT = { ...FORMAT, damaged: (): UiPrefsFile => ({ telemetryEnabled: false }) };

/** UI preferences: the window's for this computer, the others for the signed-in user. */
export class UiPrefs implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  readonly #computer: StateFile<UiPrefsFile>;
  #user: StateFile<UiPrefsFile> | undefined;

  constructor(dataDir: string, log: Pick<Log, 'warn'>) {
    this.#log = log;
    this.#computer = this.#fileIn(dataDir);
  }

  async enter({ root }: UserScope): Promise<void> {
    this.#user = this.#fileIn(root, USER_FORMAT);
    await this.#userPrefs().catch(() => undefined);
  }

  async leave(): Promise<void> {
    const user = this.#user;
    this.#user = undefined;
    await user?.close();
  }

  async getLastDirectory(): Promise<string | undefined> {
    return (await this.#user?.open())?.lastDirectory?.trim() || undefined;
  }

  async getLastAttachmentDirectory(): Promise<string | undefined> {
    return (await this.#user?.open())?.lastAttachmentDirectory?.trim() || undefined;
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
    await this.#user?.change((prefs) => ({ ...prefs, telemetryEnabled }));
  }

  async close(): Promise<void> {
    await Promise.all([this.#computer.close(), this.leave()]);
  }

  /** Rejects without a user, or if their preferences can't be read. */
  async #userPrefs(): Promise<UserPrefs> {
    const user = this.#user;
    if (!user) throw new Error('请先登录');
    // Earlier versions kept everything in the computer's file. The first user who signs in gets what isn't the window's.
    await this.#computer.change(async (shared) => {
      const { windowState, ...former } = shared;
      if (Object.keys(former).length === 0) return shared;
      await user.change((own) => ({ ...former, ...own }));
      return windowState ? { windowState } : {};
    });
    return user.read();
  }

  #fileIn(folder: string, format = FORMAT): StateFile<UiPrefsFile> {
    const texts = { readFailure: '界面偏好读取失败', writeFailure: '界面偏好保存失败' };
    return new StateFile(join(folder, 'ui-prefs.json'), format, { log: this.#log, ...texts });
  }

  #note(change: UserPrefs): void {
    this.#user?.note((prefs) => ({ ...prefs, ...change }));
  }
}

/** Drops unknown keys and values of the wrong type. */
function parsePrefs(value: unknown): UiPrefsFile | undefined {
  if (!isFields(value)) return undefined;
  const { lastDirectory, lastAttachmentDirectory, windowState, telemetryEnabled } = value;
  return defined({
    lastDirectory: stringOf(lastDirectory),
    lastAttachmentDirectory: stringOf(lastAttachmentDirectory),
    windowState: isWindowState(windowState) ? windowState : undefined,
    telemetryEnabled: typeof telemetryEnabled === 'boolean' ? telemetryEnabled : undefined,
  } satisfies EveryField<UiPrefsFile>);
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
