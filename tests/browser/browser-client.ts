/*
 * Gives browser tests two ways in: HTTP calls to the tool server, and Playwright helpers for the
 * browser pane in the window. A client is bound to one conversation and opens tabs; a tab adds its
 * id to the calls it sends through that client. Plain calls resolve even if the server reports an
 * error, while opening a tab and reading its elements throw.
 */
import type { Locator, Page } from 'playwright-core';

export interface PageElement {
  ref: string;
  tag: string;
  selector: string;
  role?: string;
  name?: string;
  value?: string;
  checked?: boolean;
  rect: { x: number; y: number; width: number; height: number };
}

/**
 * One shape for the replies of different routes. Fields without a question mark can still be
 * missing, for instance when `error` is set, so check that first.
 */
interface Reply {
  status: number;
  tabId: string;
  url: string;
  title: string;
  text: string;
  generation: number;
  tabs: { tabId: string; url: string }[];
  snapshot: { elements: PageElement[]; truncated: boolean };
  element?: PageElement;
  image: { base64: string };
  error?: { code: string; message: string };
}

/** Calls the browser's tool server as a skill of one conversation would. */
export class BrowserClient {
  readonly #env: Record<string, string>;
  readonly #conversation: string;

  constructor(env: Record<string, string>, conversation: string) {
    this.#env = env;
    this.#conversation = conversation;
  }

  /**
   * Sends a GET without a body and a POST with one. A failure status does not throw: the caller
   * gets the parsed body, with the HTTP status written last so that it wins over a field of the
   * same name. A body that is not JSON rejects.
   */
  async call(route: string, body?: object): Promise<Reply> {
    const response = await fetch(`${this.#env.ZARN_DOCK_API_BASE}/browser/${route}`, {
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
      headers: { authorization: `Bearer ${this.#env.ZARN_SKILL_TOKEN}`, 'x-zarn-conversation': this.#conversation },
    });
    return { ...((await response.json()) as Reply), status: response.status };
  }

  async open(url: string): Promise<BrowserTab> {
    const { tabId, error } = await this.call('open', { url });
    if (error) throw new Error(error.message);
    return new BrowserTab(this, tabId);
  }
}

export class BrowserTab {
  readonly #client: BrowserClient;
  readonly tabId: string;

  constructor(client: BrowserClient, tabId: string) {
    this.#client = client;
    this.tabId = tabId;
  }

  /**
   * The fields of `body` come last, so a `tabId` in it would replace the tab's own.
   */
  call(route: string, body: object = {}): Promise<Reply> {
    return this.#client.call(route, { tabId: this.tabId, ...body });
  }

  /**
   * Nests the fields beside the action's name: a click with ref "e1" is sent as `{ tabId, action:
   * { action: 'click', ref: 'e1' } }`.
   */
  act(action: string, fields: object): Promise<Reply> {
    return this.call('act', { action: { action, ...fields } });
  }

  async elements(): Promise<PageElement[]> {
    const { snapshot, error } = await this.call('snapshot', { max: 1000 });
    if (error) throw new Error(error.message);
    return snapshot.elements;
  }

  /** Takes a new snapshot, which makes earlier refs stale. */
  async find(selector: string): Promise<PageElement> {
    // Compares strings and does not evaluate CSS, so the selector has to be written exactly as the
    // snapshot writes it.
    const found = (await this.elements()).find((element) => element.selector === selector);
    if (!found) throw new Error(`The snapshot has no ${selector}`);
    return found;
  }

  async text(selector?: string): Promise<string> {
    // An undefined selector disappears from the JSON, which asks for the text of the whole page.
    return (await this.call('text', { selector })).text;
  }
}

/**
 * Skips panes marked as inert, so that locators do not match a pane that takes no input.
 */
export const browserPane = (page: Page): Locator => page.locator('[data-plugin="browser"]:not([inert])');

export async function enterAddress(page: Page, address: string): Promise<void> {
  await browserPane(page).getByRole('textbox', { name: '网址' }).fill(address);
  await page.keyboard.press('Enter');
}

export async function openBrowserTab(page: Page, conversation: string): Promise<void> {
  await page
    .locator(`a[href$="${encodeURIComponent(conversation)}"]`)
    .first()
    .click();
  await page.getByRole('button', { name: '展开工作区' }).click();
  await page.getByTestId('workspace-dock').getByRole('button', { name: '浏览器' }).click();
  await browserPane(page).getByText('打开网页').waitFor();
}

/** Moves the mouse to a place in the page. */
export async function pointAt(page: Page, { x, y }: { x: number; y: number }): Promise<void> {
  // The place is relative to the canvas: with the canvas at (300, 80), the point (5, 5) moves the
  // mouse to (305, 85).
  const canvas = (await browserPane(page).locator('canvas').boundingBox())!;
  await page.mouse.move(canvas.x + x, canvas.y + y);
}

export async function clickAt(page: Page, point: { x: number; y: number }): Promise<void> {
  await pointAt(page, point);
  await page.mouse.down();
  await page.mouse.up();
}

/** Counts the frames that the window decodes from now on. */
export async function countFrames(page: Page): Promise<() => Promise<number>> {
  // Returns a handle to the object inside the window, so later reads see the current count and not
  // a copy from now. Reloading the window would lose it.
  const counter = await page.evaluateHandle(() => {
    const seen = { frames: 0 };
    window.createImageBitmap = new Proxy(createImageBitmap, {
      apply(decode, _this, args) {
        seen.frames += 1;
        // The browser's function has to be called with the window as its `this`, so the original
        // receiver is dropped.
        return Reflect.apply(decode, window, args) as unknown;
      },
    });
    return seen;
  });
  return () => counter.evaluate(({ frames }) => frames);
}
