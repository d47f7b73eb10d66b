import { useEffect, useRef } from 'react';
import { writeClipboard } from '#shared/desktop/clipboard';
import type { MouseInput } from '#shared/desktop/embedded';
import { SerialQueue } from '#shared/lib/async';
import { zarn } from '../bridge/zarn.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { copyTextToClipboard } from '../ui/clipboard.ts';
import { FOCUS_KEY_HINT } from '../ui/focus-key.ts';
import { showFieldPicker } from './field-picker.ts';
import { createScroller, toKeyInput, toMouseInput } from './input.ts';
import type { PageLink } from './page-link.ts';
import { readPaste } from './paste.ts';
import styles from './embedded-page.module.css';

interface PageSurfaceProps {
  page: PageLink;
  label: string;
  className?: string;
}

/** The browser mixes up the contents of two writes at the same time. */
const copies = new SerialQueue();

const MOUSE_ACTIONS: Record<string, MouseInput['action']> = {
  mousedown: 'mousePressed',
  mouseup: 'mouseReleased',
  mousemove: 'mouseMoved',
};

/** Draws the frames of a web page that runs in a separate browser, and forwards input to it. */
export function PageSurface({ page, label, className = '' }: PageSurfaceProps) {
  const surface = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const keyboard = useRef<HTMLTextAreaElement>(null);

  useEffect(() => {
    const [element, field] = [surface.current!, keyboard.current!];
    const draw = createPainter(canvas.current!);
    const stopWatching = page.watch({
      onPicture: (picture) => void draw(picture).then(() => page.send({ type: 'drawn' })),
      onEvent(event) {
        if (event.type === 'cursor') {
          element.style.cursor = event.cursor;
          element.title = event.title;
        } else if (event.type === 'caret') field.style.translate = `${event.x}px ${event.y}px`;
        else if (event.type === 'copied') {
          void copies.run(() =>
            writeClipboard(event).catch(() => copyTextToClipboard(event.text).catch(() => undefined)),
          );
        } else if (event.type === 'picker') {
          // The user may already be typing elsewhere.
          if (document.activeElement !== field) return;
          showFieldPicker(element, event, (value) => page.send({ type: 'choose', value }));
        } else if (event.type === 'files') {
          void settleUnsavedFiles(event.paths).then((files) => files && page.send({ type: 'attach', files }));
        }
      },
    });
    const stopControls = connectControls(element, field, page);
    const stopFitting = fitPage(element, page);
    return () => {
      stopWatching();
      stopControls();
      stopFitting();
    };
  }, [page]);

  return (
    <div ref={surface} className={`${styles.surface} ${className}`}>
      <canvas ref={canvas} />
      <textarea
        ref={keyboard}
        className={styles.keyboard}
        aria-label={`${label}，${FOCUS_KEY_HINT}`}
        autoComplete="off"
        spellCheck={false}
      />
    </div>
  );
}

/** The painter resolves in an animation frame. A hidden window gets none, which pauses the page's frames. */
function createPainter(canvas: HTMLCanvasElement): (picture: Blob) => Promise<void> {
  let [received, drawn] = [0, 0];
  return async (picture) => {
    const number = (received += 1);
    const image = await createImageBitmap(picture);
    await new Promise(requestAnimationFrame);
    // Frames can finish decoding out of order. Waiting for the newest would draw none while the page moves.
    if (number > drawn) {
      drawn = number;
      if (canvas.width !== image.width || canvas.height !== image.height) {
        canvas.width = image.width;
        canvas.height = image.height;
      }
      canvas.getContext('2d')?.drawImage(image, 0, 0);
    }
    image.close();
  };
}

/** Syncs the page's size and colour scheme with the surface element. */
function fitPage(surface: HTMLElement, page: PageLink): () => void {
  const fit = () => {
    const [width, height] = [surface.clientWidth, surface.clientHeight];
    const colorScheme = getComputedStyle(surface).colorScheme === 'dark' ? 'dark' : 'light';
    if (width && height) page.send({ type: 'view', width, height, colorScheme });
  };
  const size = new ResizeObserver(fit);
  size.observe(surface);
  const theme = new MutationObserver(fit);
  theme.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return () => {
    size.disconnect();
    theme.disconnect();
  };
}

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;

/** Leaves out what is not on disk, such as a picture dragged out of another page. */
async function pathsOf(files: File[]): Promise<string[]> {
  const paths = await Promise.all(files.map((file) => zarn.files.pathForDrop(file).catch(() => '')));
  return paths.filter(Boolean);
}

function connectControls(surface: HTMLElement, keyboard: HTMLTextAreaElement, page: PageLink): () => void {
  const controller = new AbortController();
  const { signal } = controller;
  const on = <K extends keyof HTMLElementEventMap>(
    element: HTMLElement,
    types: K[],
    listen: (event: HTMLElementEventMap[K]) => void,
  ) => types.forEach((type) => element.addEventListener(type, listen, { signal, passive: false }));

  on(surface, ['pointerdown'], (event) => surface.setPointerCapture(event.pointerId));
  on(surface, ['mousedown', 'mouseup', 'mousemove'], (event) => {
    // Keep the focus in the hidden field.
    event.preventDefault();
    if (event.type === 'mousedown') keyboard.focus({ preventScroll: true });
    page.send(toMouseInput(event, surface, MOUSE_ACTIONS[event.type]!));
  });
  on(surface, ['contextmenu'], (event) => event.preventDefault());
  const scroller = createScroller(page.send);
  on(surface, ['wheel'], (event) => {
    event.preventDefault();
    scroller.turn(event, surface);
  });

  on(surface, ['dragover'], (event) => hasFiles(event) && event.preventDefault());
  on(surface, ['drop'], (event) => {
    if (!hasFiles(event)) return;
    event.preventDefault();
    const { left, top } = surface.getBoundingClientRect();
    const point = { x: event.clientX - left, y: event.clientY - top };
    void pathsOf([...event.dataTransfer!.files]).then(async (paths) => {
      const files = await settleUnsavedFiles(paths);
      if (files?.length) page.send({ type: 'drop', ...point, files });
    });
  });

  on(keyboard, ['focus', 'blur'], (event) => page.send({ type: 'focus', hasFocus: event.type === 'focus' }));
  on(keyboard, ['keydown', 'keyup'], (event) => {
    const input = toKeyInput(event);
    if (!input) return;
    event.preventDefault();
    page.send(input);
  });
  on(keyboard, ['paste'], (event) => {
    event.preventDefault();
    if (event.clipboardData)
      void readPaste(event.clipboardData).then((content) => page.send({ type: 'paste', ...content }));
  });
  const insert = () => {
    if (keyboard.value) page.send({ type: 'insert', text: keyboard.value });
    keyboard.value = '';
  };
  on(keyboard, ['compositionupdate'], (event) => page.send({ type: 'compose', text: event.data }));
  on(keyboard, ['compositionend'], (event) => {
    if (!event.data) page.send({ type: 'compose', text: '' });
    insert();
  });
  // Handles input from the emoji picker.
  on(keyboard, ['input'], (event) => {
    if (!(event as InputEvent).isComposing) insert();
  });

  return () => {
    scroller.stop();
    controller.abort();
  };
}
