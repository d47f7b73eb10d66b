import { decodeBase64 } from '../preview-bytes.ts';

/** The worker is given up if it finishes no picture for this long. */
const TIMEOUT_MS = 20_000;

const pending = new Map<number, (url: string | undefined) => void>();
let worker: Worker | undefined;
let timer: number | undefined;
let lastId = 0;

/** Ends the worker once nothing is pending. */
function supervise(): void {
  clearTimeout(timer);
  if (pending.size > 0) timer = window.setTimeout(giveUp, TIMEOUT_MS);
  else {
    worker?.terminate();
    worker = undefined;
  }
}

function giveUp(): void {
  for (const resolve of pending.values()) resolve(undefined);
  pending.clear();
  supervise();
}

function startWorker(): Worker {
  const started = new Worker(new URL('../../../workers/pictures/main.ts', import.meta.url), { type: 'module' });
  started.addEventListener('message', ({ data: { id, url } }: MessageEvent<{ id: number; url?: string }>) => {
    pending.get(id)?.(url);
    pending.delete(id);
    supervise();
  });
  started.addEventListener('error', giveUp);
  return started;
}

/** Returns an EMF, WMF or TIFF picture as the data URL of a PNG, or undefined if it can't be read. */
export function convertPicture(bytes: Uint8Array): Promise<string | undefined> {
  return new Promise((resolve) => {
    const id = (lastId += 1);
    pending.set(id, resolve);
    const copy = bytes.slice();
    (worker ??= startWorker()).postMessage({ id, bytes: copy }, [copy.buffer]);
    if (pending.size === 1) supervise();
  });
}

/** How EMF and WMF files begin, the gzip form in which Office may store them, and TIFF. */
const FOREIGN_PICTURE = /^data:[^,]*;base64,(?:AQAAA|AQAJA|AgAJA|183Gm|H4sI|SUkqA|TU0AK)/;

/** Whether the data URL holds a picture that browsers can't show. */
export const isForeignPicture = (url: string): boolean => FOREIGN_PICTURE.test(url);

/** Turns the data URL of a foreign picture into that of a PNG, if it can be read. Other URLs stay as they are. */
export async function displayablePicture(url: string): Promise<string> {
  if (!isForeignPicture(url)) return url;
  return (await convertPicture(new Uint8Array(decodeBase64(url.slice(url.indexOf(',') + 1))))) ?? url;
}
