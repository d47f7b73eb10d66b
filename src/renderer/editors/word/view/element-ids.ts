const REPEAT_MS = 500;

const SELECTORS = {
  'editor-root': ':scope > .docx-editor',
  menubar: '.docx-menubar',
  toolbar: '.word-editor-toolbar-row > .docx-toolbar',
  'toolbar-row': '.word-editor-toolbar-row',
  'chrome-float': '.word-editor-chrome-float',
  'scroll-viewport': '.docx-editor__scroll-container',
  'content-mount': '.docx-content-mount',
  'paginated-surface': '.docx-content-mount > .docx-paginated-surface',
  pages: '.docx-content-mount .docx-pages',
  'menu-root': '[data-testid="word-editor-menu-root"]',
  'menu-slot': '.word-editor-menu-slot',
  'pill-bg': '.word-editor-pill-bg',
};

/** Gives the editor's parts fixed ids until the returned function is called. Only one pane may hold them at a time. */
export function holdElementIds(canvas: HTMLElement): () => void {
  const named = new Set<Element>();
  function give(element: Element | null, name: string): void {
    if (!element || element.id) return;
    element.id = `word-editor-${name}`;
    named.add(element);
  }
  function giveAll(): void {
    give(canvas, 'canvas-wrap');
    for (const [name, selector] of Object.entries(SELECTORS)) give(canvas.querySelector(selector), name);
  }
  giveAll();
  // The editor builds some parts late, and may rebuild them.
  const timer = setInterval(giveAll, REPEAT_MS);
  return () => {
    clearInterval(timer);
    for (const element of named) element.removeAttribute('id');
  };
}
