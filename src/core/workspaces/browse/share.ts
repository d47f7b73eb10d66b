import { type ChildProcess, spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { withoutCoreSecrets } from '#core/base';
import type { Result } from '#shared/bridge/app';
import { type Bounds, type Display, type Platform, type ShellWindow, isForeignShare } from '#shell';

export interface ShareDeps {
  platform: Pick<Platform, 'sharePanel'>;
  /** The folder of the bundled helper programs. */
  resourcesDir: string;
  window: Pick<ShellWindow, 'getPlacement' | 'getDisplays'>;
}

const MAX_SHARE_FILES = 50;
const MAX_TITLE = 100;
/** Size of the box in the centre of the window to which the panel is anchored. */
const SHARE_ANCHOR_SIZE = 2;

/** Opens the system share panel for files. */
export class ShareService {
  readonly #deps: ShareDeps;
  #panel: ChildProcess | undefined;

  constructor(deps: ShareDeps) {
    this.#deps = deps;
  }

  async shareArtifact(title: unknown, paths: unknown): Promise<Result> {
    const { platform, resourcesDir, window } = this.#deps;
    if (!platform.sharePanel) return { ok: false, error: '系统分享仅支持 Windows' };
    const files = pickShareablePaths(paths);
    if (files.length === 0) return { ok: false, error: '没有可分享的本地文件' };
    const program = `${resourcesDir}/${platform.sharePanel}`;
    const isInstalled = await stat(program).then(
      (found) => found.isFile(),
      () => false,
    );
    if (!isInstalled) return { ok: false, error: '分享组件缺失' };

    try {
      const anchor = anchorFor(await window.getPlacement(), await window.getDisplays());
      this.#panel?.kill();
      this.#panel = await this.#open(program, buildShareArgs(anchor, sanitizeTitle(title), files), anchor);
      return { ok: true };
    } catch {
      return { ok: false, error: '分享面板拉起失败' };
    }
  }

  dispose(): void {
    this.#panel?.kill();
  }

  #open(program: string, args: string[], { width, height }: Bounds): Promise<ChildProcess> {
    const size = width > 1 && height > 1 ? { ZARN_SHARE_ANCHOR_SIZE: `${width}x${height}` } : {};
    const env = { ...withoutCoreSecrets(), ...size };
    const panel = spawn(program, args, { stdio: 'ignore', windowsHide: true, env });
    panel.once('exit', () => {
      if (this.#panel === panel) this.#panel = undefined;
    });
    return new Promise((resolve, reject) => {
      panel.once('spawn', () => resolve(panel));
      panel.once('error', reject);
    });
  }
}

/** Drops URLs, relative paths, and network shares that the user hasn't chosen. */
export function pickShareablePaths(paths: unknown): string[] {
  if (!Array.isArray(paths)) return [];
  const named = paths.filter((path): path is string => typeof path === 'string').map((path) => path.trim());
  const isShareable = (path: string) => /^(?:[a-z]:[\\/]|\\\\)/i.test(path) && !isForeignShare(path);
  return [...new Set(named.filter(isShareable))].slice(0, MAX_SHARE_FILES);
}

/** Returns the panel's anchor box in physical screen pixels. */
export function anchorFor({ bounds, state }: { bounds: Bounds; state: string }, displays: Display[]): Bounds {
  const overlap = ({ bounds: screen }: Display) =>
    Math.max(0, Math.min(screen.x + screen.width, bounds.x + bounds.width) - Math.max(screen.x, bounds.x)) *
    Math.max(0, Math.min(screen.y + screen.height, bounds.y + bounds.height) - Math.max(screen.y, bounds.y));
  const display = displays.toSorted((a, b) => overlap(b) - overlap(a))[0];
  const scale = display?.scaleFactor ?? 1;
  const around = state === 'minimized' && display ? display.workArea : bounds;
  const corner = (start: number, length: number) =>
    Math.round((start + Math.floor(length / 2) - SHARE_ANCHOR_SIZE / 2) * scale);
  const size = Math.round(SHARE_ANCHOR_SIZE * scale);
  return { x: corner(around.x, around.width), y: corner(around.y, around.height), width: size, height: size };
}

function buildShareArgs({ x, y }: Bounds, title: string, files: string[]): string[] {
  return ['--x', String(x), '--y', String(y), '--title', title, '--', ...files];
}

function sanitizeTitle(title: unknown): string {
  return typeof title === 'string'
    ? title
        .replaceAll(/[\u0000-\u001f]+/g, ' ')
        .trim()
        .slice(0, MAX_TITLE)
    : '';
}
