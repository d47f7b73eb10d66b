import type { Protocol } from 'devtools-protocol';
import type { EmbeddedCommand, EmbeddedEvent, KeyInput } from '#shared/desktop/embedded';
import { type ProxySetting, answerProxy } from '../browser/proxy.ts';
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
  /** A new picture of the page, as PNG. */
  show(picture: Buffer): void;
}

const HOST_BINDING = 'zarnSendToHost';
const DOCUMENTS = { resourceType: 'Document' } as const;
/** While the user drags the window's edge, sizes come one after the other. */
const SETTLED_MS = 80;

/** One page of the hidden browser, steered by commands and seen in pictures. */
export class EmbeddedPage {
  readonly #deps: EmbeddedPageDeps;
  #hasStarted = false;
  #screencastId = 0;
  /** Pictures of the screencast that the browser has not yet been told were drawn. */
  #undrawn = 0;
  #settling: NodeJS.Timeout | undefined;

  constructor(deps: EmbeddedPageDeps) {
    this.#deps = deps;
  }

  async prepare(): Promise<void> {
    const { target, partition, sites } = this.#deps;
    const { session } = target;
    this.#reportLoading();
    this.#answerQuestions();
    answerProxy(session, async () => this.#deps.proxy?.readManualProxyAuth());
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      this.#screencastId = sessionId;
      this.#undrawn += 1;
      if (this.#hasStarted) this.#deps.show(Buffer.from(data, 'base64'));
      else void this.obey({ type: 'drawn' }).catch(() => undefined);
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
    // Refused while the page is on its way to another one.
    await session.send('Page.startScreencast', { format: 'png' });
  }

  async obey(command: EmbeddedCommand): Promise<void> {
    const { session } = this.#deps.target;
    switch (command.type) {
      case 'view':
        return this.#setView(command);
      case 'navigate':
        if (!this.#deps.partition.allows(command.url)) throw new Error('the partition does not lead there');
        await session.send('Page.navigate', { url: command.url });
        return;
      case 'focus':
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: command.hasFocus });
        return;
      case 'drawn':
        if (this.#undrawn === 0) return;
        this.#undrawn -= 1;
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
      // The scale stays that of the browser, which is the window's.
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false }),
      session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: colorScheme }] }),
    ]);
    this.#showSettled();
  }

  /** The screencast tells what moves: of a page that stands still it may miss the new size, or what came last. */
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
      // The page may have given the request up.
      this.#decide(paused).catch(() => undefined);
    });
    const report = (event: EmbeddedEvent) => () => {
      // The blank page before the first one is nobody's news.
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

  async #decide({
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
    const isAnswered = responseErrorReason !== undefined || responseStatusCode !== undefined;
    if (isMainFrame && !isAnswered) {
      if (!partition.allows(url)) {
        if (/^https?:/i.test(url)) openExternal(url);
        await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      this.#hasStarted = true;
      this.#emit({ type: 'start', url });
      // A site that has lost what it stored is still worth a visit.
      await sites.restore(new URL(url).origin).catch(() => undefined);
    }
    await session.send('Fetch.continueRequest', { requestId });
  }

  /** Whatever would open a window of the browser's own, which nobody sees, is asked elsewhere. */
  #answerQuestions(): void {
    const { target, platform } = this.#deps;
    const { session } = target;
    session.on('Page.javascriptDialogOpening', ({ type, message }) => {
      if (type === 'alert' || type === 'confirm') this.#emit({ type: 'dialog', kind: type, message });
      else void this.obey({ type: 'answerDialog', isAccepted: type === 'beforeunload' }).catch(() => undefined);
    });
    session.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
      const files = await platform.selectFiles().catch(() => []);
      if (files.length === 0) return;
      const chosen = mode === 'selectMultiple' ? files : files.slice(0, 1);
      session.send('DOM.setFileInputFiles', { files: chosen, backendNodeId }).catch(() => undefined);
    });
  }
}

/** The page's own scripts find no way to the host but the one that the script gives them. */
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
