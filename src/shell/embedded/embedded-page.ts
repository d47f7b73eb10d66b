import type { Protocol } from 'devtools-protocol';
import type { EmbeddedCommand, EmbeddedEvent, KeyInput } from '#shared/desktop/embedded';
import { errorMessage } from '#shared/lib/errors';
import { type ProxySetting, handleProxyAuth } from '../browser/proxy.ts';
import type { Platform } from '../platform.ts';
import { REPORTED_PICKERS, chooseScript } from './field-picker.ts';
import type { GuestPage } from './guest-page.ts';
import { PageNavigation } from './navigation.ts';
import { Occurrence } from './occurrence.ts';
import { REPORTED_COPIES } from './page-copies.ts';
import { HELPER_REPORT, HELPER_WORLD, INTERRUPTIBLE_DIALOGS, PAGE_HELPER, selectionScript } from './page-helper.ts';
import type { EmbeddedPartition } from './partition.ts';
import { redirectPopups } from './popups.ts';
import { Screencast } from './screencast.ts';
import type { SiteData } from './site-data.ts';
import type { Target } from './targets.ts';

export interface EmbeddedPageDeps {
  target: Target;
  partition: EmbeddedPartition;
  sites: SiteData;
  proxy?: ProxySetting;
  platform: Pick<Platform, 'selectFiles'>;
  openExternal(url: string): void;
  emit(event: EmbeddedEvent): void;
  /** Receives each new frame as PNG, or as JPEG while the page moves. */
  show(picture: Buffer): void;
}

const HOST_BINDING = 'zarnSendToHost';
const INPUTS = new Set<EmbeddedCommand['type']>(['mouse', 'key', 'compose', 'insert']);
const DOCUMENTS = { resourceType: 'Document' } as const;
/** Keeps an endless loop of alerts in a hidden page from using a whole processor. */
const UNSEEN_ALERT_MS = 300;
const DOCUMENT_REPLACED = /context was destroyed|target navigated|find (?:default execution )?context/;

/** A page of the headless browser. It executes the renderer's commands and streams frames back. */
export class EmbeddedPage {
  readonly #deps: EmbeddedPageDeps;
  readonly #navigation: PageNavigation;
  readonly #screencast: Screencast;
  readonly #dialog = new Occurrence();
  #hasDialog = false;
  /** The frame's helper that last asked for a picker. */
  #pickerContextId: number | undefined;
  #lastInput: Promise<unknown> | undefined;
  #lastCopy: Promise<unknown> | undefined;

  constructor(deps: EmbeddedPageDeps) {
    this.#deps = deps;
    this.#navigation = new PageNavigation(deps.target, (event) => this.#emit(event));
    this.#screencast = new Screencast(deps.target.session, deps.show, () => this.#navigation.hasStarted);
  }

  asGuest(): GuestPage {
    const { target, partition } = this.#deps;
    const navigation = this.#navigation;
    return {
      partition: partition.name,
      closed: target.session.closed,
      firstDocument: navigation.firstDocument,
      firstUrl: () => navigation.firstUrl,
      url: () => navigation.url,
      title: () => navigation.title,
      load: (url) => navigation.load(url),
      evaluate: (expression) =>
        this.#evaluate({ expression }).catch((error: unknown) => {
          // A script that arrives while the document is being replaced runs in the new one.
          if (!DOCUMENT_REPLACED.test(errorMessage(error))) throw error;
          return this.#evaluate({ expression });
        }),
      send: (method, ...params) => target.session.send(method, ...params),
      onNavigated: (listener) => navigation.onNavigated(listener),
      hasDialog: () => this.#hasDialog,
      nextDialog: () => this.#dialog.next(),
    };
  }

  async prepare(): Promise<void> {
    const { target, partition, sites } = this.#deps;
    const { session } = target;
    this.#reportLoading();
    this.#forwardDialogs();
    handleProxyAuth(session, async () => this.#deps.proxy?.readManualProxyAuth(), 'CancelAuth');
    this.#followLinks();
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === HELPER_REPORT) {
        const event = JSON.parse(payload) as EmbeddedEvent;
        if (event.type === 'picker') this.#pickerContextId = executionContextId;
        return this.#emit(event);
      }
      const [channel, text] = JSON.parse(payload) as [string, string];
      this.#emit({ type: 'message', channel, text });
    });
    const { onRequest } = partition;
    if (onRequest) {
      session.on('Network.requestWillBeSent', ({ request }) => onRequest(request));
    }

    const script = await partition.script?.();
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Fetch.enable', {
        patterns: [DOCUMENTS, { ...DOCUMENTS, requestStage: 'Response' }],
        handleAuthRequests: true,
      }),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      session.send('Runtime.addBinding', { name: HELPER_REPORT, executionContextName: HELPER_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: PAGE_HELPER, worldName: HELPER_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: INTERRUPTIBLE_DIALOGS + REPORTED_PICKERS + REPORTED_COPIES,
      }),
      ...(script ? [session.send('Runtime.addBinding', { name: HOST_BINDING })] : []),
      ...(script ? [session.send('Page.addScriptToEvaluateOnNewDocument', { source: withHost(script) })] : []),
      ...(onRequest ? [session.send('Network.enable', {})] : []),
      sites.watch(session),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    await this.#screencast.start();
  }

  /** Copying is a script, and the browser keeps no order between scripts and input. So each waits for the other. */
  execute(command: EmbeddedCommand): Promise<void> {
    const after = (other?: Promise<unknown>) => Promise.allSettled([other]).then(() => this.#execute(command));
    if (command.type === 'copy') return (this.#lastCopy = after(this.#lastInput));
    return INPUTS.has(command.type) ? (this.#lastInput = after(this.#lastCopy)) : this.#execute(command);
  }

  async #execute(command: EmbeddedCommand): Promise<void> {
    const { session } = this.#deps.target;
    switch (command.type) {
      case 'view':
        return this.#setView(command);
      case 'navigate':
        if (!this.#deps.partition.allows(command.url)) throw new Error('the partition does not allow this URL');
        return this.#load(command.url);
      case 'go':
        return this.#navigation.go(command.offset);
      case 'evaluate':
        return this.#runScript(command);
      case 'visible':
        return this.#screencast.setVisible(command.isVisible);
      case 'focus':
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: command.hasFocus });
        return;
      case 'drawn':
        return this.#screencast.acknowledge();
      case 'mouse': {
        const { type: _, action, ...mouse } = command;
        await session.send('Input.dispatchMouseEvent', { type: action, ...mouse });
        return;
      }
      case 'key':
        await session.send('Input.dispatchKeyEvent', toKeyEvent(command));
        return;
      case 'compose': {
        const { length } = command.text;
        await session.send('Input.imeSetComposition', {
          text: command.text,
          selectionStart: length,
          selectionEnd: length,
        });
        return;
      }
      case 'insert':
        await session.send('Input.insertText', { text: command.text });
        return;
      case 'copy': {
        const { result } = await session.send('Runtime.evaluate', {
          expression: selectionScript(command.isCut),
          userGesture: true,
        });
        if (typeof result.value === 'string' && result.value) this.#emit({ type: 'copied', text: result.value });
        return;
      }
      case 'choose':
        await session.send('Runtime.evaluate', {
          expression: chooseScript(command.value),
          contextId: this.#pickerContextId,
        });
        return;
      case 'answerDialog':
        await session.send('Page.handleJavaScriptDialog', { accept: command.isAccepted });
        return;
      default:
        throw command satisfies never;
    }
  }

  #emit(event: EmbeddedEvent): void {
    if (event.type === 'meta') this.#navigation.noteMeta(event);
    else if (event.type === 'fail' && event.isMainFrame) this.#navigation.noteFailure();
    this.#deps.partition.onEvent?.(event);
    this.#deps.emit(event);
  }

  /** A failure is reported as an event. */
  #load(url: string): void {
    this.#navigation.load(url).catch(() => undefined);
  }

  async #evaluate(request: Protocol.Runtime.EvaluateRequest): Promise<unknown> {
    const { session } = this.#deps.target;
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', { ...request, returnByValue: true });
    if (!exceptionDetails) return result.value;
    throw new Error((exceptionDetails.exception?.description ?? exceptionDetails.text).split('\n', 1)[0]);
  }

  async #runScript({ id, script }: EmbeddedCommand & { type: 'evaluate' }): Promise<void> {
    try {
      if (!this.#deps.partition.browsing) throw new Error('the partition does not allow scripts');
      const value = await this.#evaluate({ expression: script, userGesture: true, awaitPromise: true });
      this.#emit({ type: 'evaluated', id, value });
    } catch (error) {
      this.#emit({ type: 'evaluated', id, error: errorMessage(error) });
    }
  }

  #followLinks(): void {
    const { target, partition } = this.#deps;
    const { browsing } = partition;
    if (!browsing) return;
    const decide = (url: string) => browsing.resolveWindowOpen(url, this.#navigation.url);
    redirectPopups(target, decide, (url) => this.#load(url));
    target.session.on('Page.domContentEventFired', () => {
      this.#evaluate({ expression: browsing.domReadyScript }).catch(() => undefined);
    });
  }

  async #setView({ width, height, colorScheme }: EmbeddedCommand & { type: 'view' }): Promise<void> {
    const { session } = this.#deps.target;
    await Promise.all([
      // 0 keeps the browser's scale factor, which matches the window's.
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false }),
      session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: colorScheme }] }),
    ]);
    this.#screencast.showSettled();
  }

  #reportLoading(): void {
    const { target, sites } = this.#deps;
    const { session } = target;
    session.on('Fetch.requestPaused', (paused) => {
      // The page may have cancelled the request.
      this.#handlePausedRequest(paused).catch(() => undefined);
    });
    const report = (event: EmbeddedEvent) => () => {
      // Don't report events of the initial blank page.
      if (this.#navigation.url) this.#emit(event);
    };
    session.on('Page.domContentEventFired', report({ type: 'dom-ready' }));
    session.on('Page.loadEventFired', report({ type: 'finish' }));
    session.on('Page.loadEventFired', () => {
      sites.saveSoon();
      this.#screencast.showSettled();
    });
    session.on('Page.downloadWillBegin', () => this.#emit({ type: 'download' }));
    session.on('Inspector.targetCrashed', () => this.#emit({ type: 'gone', reason: 'crashed' }));
  }

  async #handlePausedRequest({
    requestId,
    frameId,
    request,
    responseStatusCode,
    responseErrorReason,
    responseHeaders = [],
  }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { target, partition, sites, openExternal } = this.#deps;
    const { session, targetId } = target;
    const { url } = request;
    const isMainFrame = frameId === targetId;
    if (responseErrorReason) {
      // The browser gives no more exact reason for a local file.
      const isMissing = responseErrorReason === 'Failed' && url.startsWith('file:');
      const errorDescription = isMissing ? 'ERR_FILE_NOT_FOUND' : responseErrorReason;
      this.#emit({ type: 'fail', errorDescription, isMainFrame, url });
    }
    // The browser's PDF viewer doesn't run in a partition, and would leave an empty page.
    if (isMainFrame && responseHeaders.some(isPdfType)) {
      this.#emit({ type: 'download' });
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const isResponse = responseErrorReason !== undefined || responseStatusCode !== undefined;
    if (isMainFrame && !isResponse) {
      if (!partition.allows(url)) {
        if (/^https?:/i.test(url)) openExternal(url);
        await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      this.#navigation.noteStart(url);
      // Load the site even if its storage can't be restored.
      await sites.restore(new URL(url).origin).catch(() => undefined);
    }
    await session.send('Fetch.continueRequest', { requestId });
  }

  /** Forwards dialogs and file choosers, which a headless browser can't show. */
  #forwardDialogs(): void {
    const { target, platform } = this.#deps;
    const { session } = target;
    const answer = (isAccepted: boolean) =>
      void this.execute({ type: 'answerDialog', isAccepted }).catch(() => undefined);
    let timer: NodeJS.Timeout | undefined;
    session.on('Page.javascriptDialogOpening', ({ type, message }) => {
      this.#hasDialog = true;
      this.#dialog.happen();
      // Nobody can read it, and it would stop the page.
      if (type === 'alert' && !this.#screencast.isVisible) timer = setTimeout(() => answer(true), UNSEEN_ALERT_MS);
      else if (type === 'alert' || type === 'confirm') this.#emit({ type: 'dialog', kind: type, message });
      else answer(type === 'beforeunload');
    });
    session.on('Page.javascriptDialogClosed', () => {
      clearTimeout(timer);
      this.#hasDialog = false;
      this.#emit({ type: 'dialog-closed' });
    });
    session.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
      const files = await platform.selectFiles().catch(() => []);
      if (files.length === 0) return;
      const chosen = mode === 'selectMultiple' ? files : files.slice(0, 1);
      session.send('DOM.setFileInputFiles', { files: chosen, backendNodeId }).catch(() => undefined);
    });
  }
}

const isPdfType = ({ name, value }: Protocol.Fetch.HeaderEntry) =>
  name.toLowerCase() === 'content-type' && /^application\/pdf\b/i.test(value);

/** Hides the host binding from the page's own scripts, so that only `script` can use it. */
function withHost(script: string): string {
  return `{
    const send = globalThis.${HOST_BINDING};
    delete globalThis.${HOST_BINDING};
    const sendToHost = (channel, text) => send(JSON.stringify([channel, text]));
    if (window === top) { ${script}
    }
  }`;
}

function toKeyEvent({
  action,
  key,
  code,
  keyCode,
  modifiers,
  location,
  isRepeated,
  text,
}: KeyInput): Protocol.Input.DispatchKeyEventRequest {
  return {
    type: action === 'keyDown' && !text ? 'rawKeyDown' : action,
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers,
    location,
    autoRepeat: isRepeated,
    text,
  };
}
