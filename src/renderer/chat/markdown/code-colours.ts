export interface ColouredText {
  text: string;
  color?: string;
}

export interface ColourRequest {
  id: number;
  code: string;
  language: string;
}

export interface ColourAnswer {
  id: number;
  lines: ColouredText[][];
}

let worker: Worker | undefined;
let lastId = 0;

/**
 * The lines of a code in their colours. A worker finds them: the first code of a language takes it longer than the
 * page may stand still.
 */
export function colourCode(code: string, language: string, signal: AbortSignal): Promise<ColouredText[][]> {
  worker ??= new Worker(new URL('./colour-worker.ts', import.meta.url), { type: 'module' });
  const source = worker;
  const id = ++lastId;
  return new Promise((resolve) => {
    source.addEventListener(
      'message',
      function take({ data }: MessageEvent<ColourAnswer>) {
        if (data.id !== id) return;
        source.removeEventListener('message', take);
        resolve(data.lines);
      },
      { signal },
    );
    source.postMessage({ id, code, language } satisfies ColourRequest);
  });
}
