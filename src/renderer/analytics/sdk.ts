import { ANALYTICS_SCRIPT_PATH, type TrackingConfig } from '#shared/desktop/tracking';
import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';
import { ORVASH_PAGE_URL, pageTitleOfId } from './vocabulary.ts';

const SESSION_TIMEOUT_MS = 30 * 60_000;

export interface EventData {
  detail?: Fields;
}

interface Sender {
  onReport(data: unknown, callback?: unknown, isBatch?: boolean): unknown;
}

/** The global object of the analytics script. */
export interface OrvashSdk {
  setDebugMode(isOn: boolean): OrvashSdk;
  setRequestMode(mode: string): OrvashSdk;
  setIstUseUrl(isOn: boolean): OrvashSdk;
  setSessionTimeoutDuration(ms: number): OrvashSdk;
  setIsUseCookie(isOn: boolean): OrvashSdk;
  setIdsite(idsite: string): OrvashSdk;
  setOnReportUrl(url: string): OrvashSdk;
  setCXX(country: string): OrvashSdk;
  setTitle(title: string): OrvashSdk;
  setUserId(id: string): OrvashSdk;
  getFinalSendData?(event: EventData): Fields;
  getSender?(): Sender | undefined;
  trackEvent(event: EventData): void;
}

export interface Stamp {
  version?: string;
  /** The machine id. */
  rf?: string;
}

const globalSdk = () => (globalThis as { _orvashsdk?: OrvashSdk })._orvashsdk;
let loading: Promise<OrvashSdk | undefined> | undefined;

/** A failed load is not retried until the window is reloaded. */
export async function loadOrvashSdk(): Promise<OrvashSdk | undefined> {
  return (
    globalSdk() ??
    (loading ??= new Promise((resolve) => {
      const script = Object.assign(document.createElement('script'), { async: true, src: ANALYTICS_SCRIPT_PATH });
      script.addEventListener('load', () => resolve(globalSdk()));
      script.addEventListener('error', () => {
        console.warn('[tracking] ORVASH SDK 加载失败，本次会话埋点停用');
        resolve(undefined);
      });
      document.head.append(script);
    }))
  );
}

export function configureSdk(sdk: OrvashSdk, { idsite, serverUrl, machineId }: TrackingConfig): void {
  sdk
    .setDebugMode(false)
    .setRequestMode('beacon')
    .setIstUseUrl(false)
    .setSessionTimeoutDuration(SESSION_TIMEOUT_MS)
    .setIsUseCookie(true)
    .setIdsite(idsite)
    .setOnReportUrl(new URL(serverUrl, location.href).href)
    .setCXX('CN')
    .setTitle('PelvoDevu')
    .setUserId(machineId);
}

const wrapped = new WeakSet<OrvashSdk | Sender>();

/** Stamps every event, and replaces the URL and title that the script takes from the document. */
export function wrapFinalSendData(sdk: OrvashSdk, stamp: () => Stamp): void {
  const build = sdk.getFinalSendData?.bind(sdk);
  if (!build || wrapped.has(sdk)) return;
  wrapped.add(sdk);
  sdk.getFinalSendData = (event) => {
    const title = applyEventDetailFields(event, stamp());
    return { ...build(event), url: ORVASH_PAGE_URL, ...(title && { title }) };
  };
}

/** Returns the page title, if the event names a known page. */
export function applyEventDetailFields({ detail }: EventData, { version, rf }: Stamp): string | undefined {
  if (!detail) return undefined;
  detail.url = ORVASH_PAGE_URL;
  if (version !== undefined) detail.version = version.trim();
  if (rf !== undefined) detail.rf = rf.trim();
  const title = pageTitleOfId(fieldsOf(detail.cd).p);
  if (title) detail.title = title;
  return title;
}

/** Passes a copy of every request body to `sink`. */
export function observeRequestBody(sdk: OrvashSdk, sink: (body: string) => void): void {
  ignoreFailure(() => {
    const sender = sdk.getSender?.();
    if (!sender || wrapped.has(sender)) return;
    const send = sender.onReport.bind(sender);
    sender.onReport = (data, callback, isBatch) => {
      if (isFields(data)) ignoreFailure(() => sink(serializeRequestBody(data)));
      return send(data, callback, isBatch);
    };
    wrapped.add(sender);
  });
}

export function serializeRequestBody(record: Fields): string {
  return Object.entries(record)
    .flatMap(([key, value]) => [value].flat().map((item) => `${key}=${encodeValue(item)}`))
    .join('&');
}

function encodeValue(value: unknown): string {
  if (value === null || value === undefined) return '';
  // `encodeURIComponent` throws on half of a surrogate pair, which a truncated name can end in.
  return encodeURIComponent(
    (typeof value === 'string' ? value : JSON.stringify(value)).replaceAll(/\p{Surrogate}/gu, '\uFFFD'),
  );
}

/** Analytics must never break the action that it reports. */
export function ignoreFailure(run: () => void): void {
  try {
    run();
  } catch {
    // The event is lost.
  }
}
