import { join } from 'node:path';
import { writeFileAtomic, readJsonFile } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import type { Bounds } from '#shell';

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

/** UI preferences for this computer, shared by all accounts. */
export class UiPrefs {
  readonly #file: string;
  readonly #writes = new SerialQueue();

  constructor(dataDir: string) {
    this.#file = join(dataDir, 'ui-prefs.json');
  }

  async getLastDirectory(): Promise<string | undefined> {
    return (await this.#read()).lastDirectory?.trim() || undefined;
  }

  async getLastAttachmentDirectory(): Promise<string | undefined> {
    return (await this.#read()).lastAttachmentDirectory?.trim() || undefined;
  }

  async setLastDirectory(dir: string): Promise<void> {
    if (dir.trim()) await this.#merge({ lastDirectory: dir.trim() });
  }

  async setLastAttachmentDirectory(dir: string): Promise<void> {
    if (dir.trim()) await this.#merge({ lastAttachmentDirectory: dir.trim() });
  }

  async getWindowState(): Promise<SavedWindowState | undefined> {
    return (await this.#read()).windowState;
  }

  async setWindowState(windowState: SavedWindowState): Promise<void> {
    await this.#merge({ windowState });
  }

  async getTelemetryEnabled(): Promise<boolean> {
    // While the user's choice can't be read, it may be "off".
    const { telemetryEnabled = true } = await this.#load().catch(() => ({ telemetryEnabled: false }));
    return telemetryEnabled;
  }

  async setTelemetryEnabled(telemetryEnabled: boolean): Promise<void> {
    await this.#merge({ telemetryEnabled });
  }

  /** An unreadable file counts as empty, since preferences must never keep the window from opening. */
  #read(): Promise<UiPrefsFile> {
    return this.#load().catch(() => ({}));
  }

  async #load(): Promise<UiPrefsFile> {
    return (await readJsonFile(this.#file, parsePrefs)) ?? {};
  }

  #merge(change: UiPrefsFile): Promise<void> {
    return this.#writes.run(async () => {
      // Rejects if the file can't be read, because the write would lose the other preferences.
      const prefs = { ...(await this.#load()), ...change };
      await writeFileAtomic(this.#file, JSON.stringify(prefs, null, 2));
    });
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
