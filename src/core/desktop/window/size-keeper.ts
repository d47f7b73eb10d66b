import type { Bounds, ShellWindow } from '#shell';

/** Returns the bounds that a window may have in place of the given ones. */
export type SizeRule = (bounds: Bounds) => Bounds | Promise<Bounds>;

/** Long enough not to fight the user while they drag an edge. */
const SETTLE_MS = 250;
/** Display scaling rounds sizes. */
const TOLERANCE = 2;

/** The browser can't limit its window's size, so a size that isn't allowed is set back. */
export class SizeKeeper {
  readonly #window: Pick<ShellWindow, 'getPlacement' | 'setBounds' | 'setState'>;
  #limit: { rule: SizeRule; mayMaximize: boolean } | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(window: Pick<ShellWindow, 'getPlacement' | 'setBounds' | 'setState'>) {
    this.#window = window;
  }

  keepFixed({ width, height }: Bounds): void {
    this.#limit = { rule: (bounds) => ({ ...bounds, width, height }), mayMaximize: false };
  }

  keepBy(rule: SizeRule): void {
    this.#limit = { rule, mayMaximize: true };
  }

  release(): void {
    this.#limit = undefined;
    clearTimeout(this.#timer);
  }

  /** Call whenever the window's placement changes. */
  check(): void {
    clearTimeout(this.#timer);
    // The window may close in the meantime.
    this.#timer = setTimeout(() => void this.#correct().catch(() => undefined), SETTLE_MS);
  }

  async #correct(): Promise<void> {
    const limit = this.#limit;
    if (!limit) return;
    const { bounds, state } = await this.#window.getPlacement();
    if (state === 'minimized' || (state !== 'normal' && limit.mayMaximize)) return;
    const allowed = await limit.rule(bounds);
    const difference = Math.max(Math.abs(allowed.width - bounds.width), Math.abs(allowed.height - bounds.height));
    if (difference <= TOLERANCE || limit !== this.#limit) return;
    if (state === 'normal') await this.#window.setBounds(allowed);
    else await this.#window.setState('normal');
  }
}
