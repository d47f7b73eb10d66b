import { decodeBase64 } from '../preview-bytes.ts';
import type { Size } from '../use-element-size.ts';

export interface DisplayablePicture {
  url: string;
  /** The size of a TIFF file's first page. The picture may be smaller, or show several pages. */
  size?: Size;
}

/** The worker is given up if it finishes no picture for this long. */
const TIMEOUT_MS = 20_000;

const pending = new Map<number, (picture: DisplayablePicture | undefined) => void>();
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
  started.addEventListener('message', ({ data }: MessageEvent<{ id: number; picture?: DisplayablePicture }>) => {
    const { id, picture } = data;
    pending.get(id)?.(picture);
    pending.delete(id);
    supervise();
  });
  started.addEventListener('error', giveUp);
  return started;
}

/** Turns an EMF, WMF or TIFF picture into the data URL of a PNG. Returns undefined if it can't be read. */
export function convertPicture(bytes: Uint8Array): Promise<DisplayablePicture | undefined> {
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
export async function displayablePicture(url: string): Promise<DisplayablePicture> {
  if (!isForeignPicture(url)) return { url };
  return (await convertPicture(new Uint8Array(decodeBase64(url.slice(url.indexOf(',') + 1))))) ?? { url };
}
