/** One level of a list, as the renderer has read it. */
export interface ListLevel {
  id: string;
  level: number;
  start: number;
}

/**
 * The browser skips pages that are off screen, but then the lists of each page count on their own. So each page begins
 * with the numbers that they have reached.
 */
export function continueLists(pages: readonly HTMLElement[], levels: readonly ListLevel[]): void {
  const counters = new Map(
    levels.map((level) => [counterOf(level.id, level.level), { ...level, value: level.start - 1 }]),
  );
  for (const page of pages) {
    const numbered = [...page.querySelectorAll('p')].flatMap((paragraph) =>
      [...paragraph.classList].flatMap((name) => counters.get(name) ?? []),
    );
    const ids = new Set(numbered.map(({ id }) => id));
    const reached = [...counters].filter(([, { id }]) => ids.has(id)).map(([name, { value }]) => `${name} ${value}`);
    page.querySelector<HTMLElement>(':scope > article')!.style.counterReset = reached.join(' ');
    for (const counter of numbered) {
      counter.value += 1;
      const next = counters.get(counterOf(counter.id, counter.level + 1));
      if (next) next.value = next.start - 1;
    }
  }
}

/** The renderer gives the counter and the paragraphs that it numbers the same name. */
const counterOf = (id: string, level: number) => `docx-num-${id}-${level}`;
