import type { CodeLanguage } from './code-languages.ts';

export interface ColouredText {
  text: string;
  color?: string;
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

/**
 * Highlights code and resolves with the tokens of each line. Runs in a worker, because the first use of a language
 * would block the page for too long.
 */
export function colourCode(code: string, language: CodeLanguage, signal: AbortSignal): Promise<ColouredText[][]> {
  worker ??= new Worker(new URL('./colour-worker.ts', import.meta.url), { type: 'module' });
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
