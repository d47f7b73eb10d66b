import type { CodeLanguage } from './code-languages.ts';

export interface ColouredText {
  content: string;
  color?: string;
  /** Bit flags: 1 is italic, 2 is bold and 4 is underlined. */
  fontStyle?: number;
}

export interface ColourRequest {
  id: number;
  code: string;
  language: CodeLanguage;
}

export interface ColourResponse {
  id: number;
  lines: ColouredText[][];
}

let worker: Worker | undefined;
let lastId = 0;

function startWorker(): Worker {
  const started = new Worker(new URL('./colour-worker.ts', import.meta.url), { type: 'module' });
  // The text stays plain, and the next request tries again.
  started.addEventListener('error', () => {
    started.terminate();
    if (worker === started) worker = undefined;
  });
  return started;
}

/**
 * Highlights code and resolves with the tokens of each line. Runs in a worker, because the first use of a language
 * would block the page for too long.
 */
export function colourCode(code: string, language: CodeLanguage, signal: AbortSignal): Promise<ColouredText[][]> {
  worker ??= startWorker();
  const source = worker;
  const id = ++lastId;
  return new Promise((resolve) => {
    source.addEventListener(
      'message',
      function onMessage({ data }: MessageEvent<ColourResponse>) {
        if (data.id !== id) return;
        source.removeEventListener('message', onMessage);
        resolve(data.lines);
      },
      { signal },
    );
    source.postMessage({ id, code, language } satisfies ColourRequest);
  });
}
