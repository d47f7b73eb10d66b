import { useEffect, useEffectEvent, useRef, useState } from 'react';

/** Takes the files that are dropped anywhere on the page of the element that gets the ref. */
export function useFileDrop(take: (data: DataTransfer) => void) {
  const ref = useRef<HTMLDivElement>(null);
  const [isDragActive, setDragActive] = useState(false);

  const handle = useEffectEvent((event: DragEvent, page: HTMLElement) => {
    const { type, dataTransfer, relatedTarget } = event;
    if (type === 'dragleave') return page.contains(relatedTarget as Node | null) || setDragActive(false);
    if (!dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    setDragActive(type === 'dragover');
    if (type === 'drop') take(dataTransfer);
  });

  useEffect(() => {
    const page = ref.current!.closest('main')!;
    const controller = new AbortController();
    for (const type of ['dragover', 'dragleave', 'drop'] as const) {
      page.addEventListener(type, (event) => void handle(event, page), { signal: controller.signal });
    }
    return () => controller.abort();
  }, []);

  return { ref, isDragActive };
}
