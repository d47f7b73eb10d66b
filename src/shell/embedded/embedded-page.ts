import type { Protocol } from 'devtools-protocol';
import type { EmbeddedCommand, EmbeddedEvent, KeyInput } from '#shared/desktop/embedded';
import { type ProxySetting, handleProxyAuth } from '../browser/proxy.ts';
import type { Platform } from '../platform.ts';
import { HELPER_REPORT, HELPER_WORLD, PAGE_HELPER, selectionScript } from './page-helper.ts';
import type { EmbeddedPartition } from './partition.ts';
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
  /** Receives each new frame as PNG. */
  show(picture: Buffer): void;
}

const HOST_BINDING = 'zarnSendToHost';
const DOCUMENTS = { resourceType: 'Document' } as const;
/** Debounces the resizes that arrive while the user drags the window's edge. */
const SETTLED_MS = 80;

/** A page of the headless browser. It executes the renderer's commands and streams frames back. */
export class EmbeddedPage {
  readonly #deps: EmbeddedPageDeps;
  #hasStarted = false;
  #screencastId = 0;
  /** Screencast frames not yet acknowledged to the browser. */
  #unackedFrames = 0;
  #settling: NodeJS.Timeout | undefined;

  constructor(deps: EmbeddedPageDeps) {
    this.#deps = deps;
  }

  async prepare(): Promise<void> {
    const { target, partition, sites } = this.#deps;
    const { session } = target;
    this.#reportLoading();
    this.#forwardDialogs();
    handleProxyAuth(session, async () => this.#deps.proxy?.readManualProxyAuth());
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      this.#screencastId = sessionId;
      this.#unackedFrames += 1;
      if (this.#hasStarted) this.#deps.show(Buffer.from(data, 'base64'));
      else void this.execute({ type: 'drawn' }).catch(() => undefined);
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === HELPER_REPORT) return this.#emit(JSON.parse(payload) as EmbeddedEvent);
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
      ...(script ? [session.send('Runtime.addBinding', { name: HOST_BINDING })] : []),
      ...(script ? [session.send('Page.addScriptToEvaluateOnNewDocument', { source: withHost(script) })] : []),
      ...(onRequest ? [session.send('Network.enable', {})] : []),
      sites.watch(session),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    // The browser rejects this during a navigation.
    await session.send('Page.startScreencast', { format: 'png' });
  }

  async execute(command: EmbeddedCommand): Promise<void> {
    const { session } = this.#deps.target;
    switch (command.type) {
      case 'view':
        return this.#setView(command);
      case 'navigate':
        if (!this.#deps.partition.allows(command.url)) throw new Error('the partition does not allow this URL');
        await session.send('Page.navigate', { url: command.url });
        return;
      case 'focus':
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: command.hasFocus });
        return;
      case 'drawn':
        if (this.#unackedFrames === 0) return;
        this.#unackedFrames -= 1;
        await session.send('Page.screencastFrameAck', { sessionId: this.#screencastId });
        return;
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
      case 'answerDialog':
        await session.send('Page.handleJavaScriptDialog', { accept: command.isAccepted });
        return;
      default:
        throw command satisfies never;
    }
  }

  #emit(event: EmbeddedEvent): void {
    this.#deps.partition.onEvent(event);
    this.#deps.emit(event);
  }

  async #setView({ width, height, colorScheme }: EmbeddedCommand & { type: 'view' }): Promise<void> {
    const { session } = this.#deps.target;
    await Promise.all([
      // 0 keeps the browser's scale factor, which matches the window's.
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false }),
      session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: colorScheme }] }),
    ]);
    this.#showSettled();
  }

  /** Sends a screenshot, because the screencast can miss a resize or the last change of a static page. */
  #showSettled(): void {
    const { target, show } = this.#deps;
    clearTimeout(this.#settling);
    this.#settling = setTimeout(() => {
      target.session.send('Page.captureScreenshot', { format: 'png' }).then(
        ({ data }) => this.#hasStarted && show(Buffer.from(data, 'base64')),
        () => undefined,
      );
    }, SETTLED_MS);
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
      if (this.#hasStarted) this.#emit(event);
    };
    session.on('Page.domContentEventFired', report({ type: 'dom-ready' }));
    session.on('Page.loadEventFired', report({ type: 'finish' }));
    session.on('Page.loadEventFired', () => {
      sites.saveSoon();
      this.#showSettled();
    });
    session.on('Inspector.targetCrashed', report({ type: 'gone', reason: 'crashed' }));
  }

  async #handlePausedRequest({
    requestId,
    frameId,
    request,
    responseStatusCode,
    responseErrorReason,
  }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { target, partition, sites, openExternal } = this.#deps;
    const { session, targetId } = target;
    const { url } = request;
    const isMainFrame = frameId === targetId;
    if (responseErrorReason) this.#emit({ type: 'fail', errorDescription: responseErrorReason, isMainFrame, url });
    const isResponse = responseErrorReason !== undefined || responseStatusCode !== undefined;
    if (isMainFrame && !isResponse) {
      if (!partition.allows(url)) {
        if (/^https?:/i.test(url)) openExternal(url);
        await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      this.#hasStarted = true;
      this.#emit({ type: 'start', url });
      // Load the site even if its storage can't be restored.
      await sites.restore(new URL(url).origin).catch(() => undefined);
    }
    await session.send('Fetch.continueRequest', { requestId });
  }

  /** Forwards dialogs and file choosers, which a headless browser can't show. */
  #forwardDialogs(): void {
    const { target, platform } = this.#deps;
    const { session } = target;
    session.on('Page.javascriptDialogOpening', ({ type, message }) => {
      if (type === 'alert' || type === 'confirm') this.#emit({ type: 'dialog', kind: type, message });
      else void this.execute({ type: 'answerDialog', isAccepted: type === 'beforeunload' }).catch(() => undefined);
    });
    session.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
      const files = await platform.selectFiles().catch(() => []);
      if (files.length === 0) return;
      const chosen = mode === 'selectMultiple' ? files : files.slice(0, 1);
      session.send('DOM.setFileInputFiles', { files: chosen, backendNodeId }).catch(() => undefined);
    });
  }
}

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
