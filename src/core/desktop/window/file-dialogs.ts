import { randomUUID } from 'node:crypto';
import { type Log, formatError } from '#core/base';
import type { PickRequest } from '#shared/bridge/window';
import { type Platform, noteChosenPath } from '#shell';

export type SystemDialogs = Pick<Platform, 'selectDirectory' | 'selectFiles'>;

interface FileDialogsDeps {
  platform: SystemDialogs & Pick<Platform, 'documentsDir'>;
  log: Pick<Log, 'warn'>;
  windowPid(): number | undefined;
  showPicker(request: PickRequest): void;
}

/** Shows the system's file dialogs, and the window's own picker where they fail. */
export class FileDialogs implements SystemDialogs {
  readonly #deps: FileDialogsDeps;
  #pending: { id: string; resolve(paths: string[]): void } | undefined;

  constructor(deps: FileDialogsDeps) {
    this.#deps = deps;
  }

  readonly selectDirectory = async (startPath?: string): Promise<string | null> => {
    const folder = await this.#deps.platform
      .selectDirectory(startPath, this.#deps.windowPid())
      .catch(async (error: unknown) => (await this.#pickInWindow('directory', startPath, error))[0] ?? null);
    if (folder) noteChosenPath(folder);
    return folder;
  };

  readonly selectFiles = async (startPath?: string): Promise<string[]> => {
    const files = await this.#deps.platform
      .selectFiles(startPath, this.#deps.windowPid())
      .catch((error: unknown) => this.#pickInWindow('files', startPath, error));
    files.forEach(noteChosenPath);
    return files;
  };

  finishPick(id: string, paths: string[]): void {
    if (this.#pending?.id === id) this.#pending.resolve(paths);
  }

  cancelPick(): void {
    this.#pending?.resolve([]);
  }

  #pickInWindow(kind: PickRequest['kind'], startPath: string | undefined, cause: unknown): Promise<string[]> {
    const { platform, log, showPicker } = this.#deps;
    log.warn(`[window] 系统的文件对话框不可用，改用内置选择器: ${formatError(cause)}`);
    this.cancelPick();
    return new Promise((resolve) => {
      const id = randomUUID();
      this.#pending = { id, resolve };
      showPicker({ id, kind, startPath: startPath || platform.documentsDir() });
    });
  }
}
