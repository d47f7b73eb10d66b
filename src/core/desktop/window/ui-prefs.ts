import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import type { Bounds } from '#shell';

/** The user may still be moving the window. */
const WINDOW_DELAY_MS = 500;

export interface SavedWindowState {
  bounds: Bounds;
  isMaximized: boolean;
}

interface UiPrefsFile {
  lastDirectory?: string;
  lastAttachmentDirectory?: string;
  windowState?: SavedWindowState;
  telemetryEnabled?: boolean;
}

const FORMAT = { initial: (): UiPrefsFile => ({}), parse: parsePrefs };

/** UI preferences for this computer, shared by all accounts. */
export class UiPrefs {
  readonly #file: StateFile<UiPrefsFile>;

  constructor(dataDir: string, log: Pick<Log, 'warn'>) {
    const texts = { readFailure: '界面偏好读取失败', writeFailure: '界面偏好保存失败' };
    this.#file = new StateFile(join(dataDir, 'ui-prefs.json'), FORMAT, { log, ...texts });
  }

  async getLastDirectory(): Promise<string | undefined> {
    return (await this.#file.open()).lastDirectory?.trim() || undefined;
  }

  async getLastAttachmentDirectory(): Promise<string | undefined> {
    return (await this.#file.open()).lastAttachmentDirectory?.trim() || undefined;
  }

  setLastDirectory(dir: string): void {
    if (dir.trim()) this.#note({ lastDirectory: dir.trim() });
  }

  setLastAttachmentDirectory(dir: string): void {
    if (dir.trim()) this.#note({ lastAttachmentDirectory: dir.trim() });
  }

  async getWindowState(): Promise<SavedWindowState | undefined> {
    return (await this.#file.open()).windowState;
  }

  setWindowState(windowState: SavedWindowState): void {
    this.#note({ windowState }, WINDOW_DELAY_MS);
  }

  async getTelemetryEnabled(): Promise<boolean> {
    const { telemetryEnabled = true } = await this.#file.open();
    // While the user's choice can't be read, it may be "off".
    return this.#file.isRead && telemetryEnabled;
  }

  async setTelemetryEnabled(telemetryEnabled: boolean): Promise<void> {
    await this.#file.change((prefs) => ({ ...prefs, telemetryEnabled }));
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  #note(change: UiPrefsFile, delayMs?: number): void {
    this.#file.note((prefs) => ({ ...prefs, ...change }), delayMs);
  }
}

/** Drops unknown keys and values of the wrong type. */
function parsePrefs(value: unknown): UiPrefsFile | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
  const { lastDirectory, lastAttachmentDirectory, windowState, telemetryEnabled } = value as Record<string, unknown>;
  return {
    lastDirectory: typeof lastDirectory === 'string' ? lastDirectory : undefined,
    lastAttachmentDirectory: typeof lastAttachmentDirectory === 'string' ? lastAttachmentDirectory : undefined,
    windowState: isWindowState(windowState) ? windowState : undefined,
    telemetryEnabled: typeof telemetryEnabled === 'boolean' ? telemetryEnabled : undefined,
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
