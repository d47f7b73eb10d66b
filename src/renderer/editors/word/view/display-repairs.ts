const STALL_TICK_MS = 1500;
const STALL_PATIENCE_TICKS = 3;
const RUN_DELAY_MS = 120;
const POLL_MS = 400;
const POLLS = 25;

const OVERFLOW_CLASS = 'word-editor-textbox-overflow';
/** The fonts of our report templates. Most machines lack them, and their substitutes look right. */
const TEMPLATE_FONTS = /^(?:思源[黑宋]体|Source Han (?:Sans|Serif)|Aptos)(?: .+)?$/i;

/** Calls `onStall` if the layout stays an empty skeleton. Returns a function that stops watching. */
export function watchForStall(canvas: HTMLElement, onStall: () => void): () => void {
  let ticks = 0;
  const stop = () => clearInterval(timer);
  const timer = setInterval(() => {
    // A protected document has no editable surface, but its layout is alive.
    if (canvas.querySelector('[contenteditable="true"], .docx-line')) return stop();
    ticks += 1;
    const pages = canvas.querySelector<HTMLElement>('.docx-pages');
    if (ticks <= STALL_PATIENCE_TICKS || !pages || pages.offsetHeight > canvas.offsetHeight + 8) return;
    stop();
    onStall();
  }, STALL_TICK_MS);
  return stop;
}

/** Keeps text boxes, the font notice and covered text repaired while the editor redraws. Returns a function that stops. */
export function watchDisplay(canvas: HTMLElement): () => void {
  let pending: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  let polls = 0;

  function run(): void {
    revealOverflowingTextboxes(canvas);
    dismissKnownTemplateFontNotice(canvas);
  }

  function schedule(): void {
    if (isStopped) return;
    pending ??= setTimeout(() => {
      pending = undefined;
      run();
    }, RUN_DELAY_MS);
  }

  const mutations = new MutationObserver(schedule);
  mutations.observe(canvas, { subtree: true, childList: true, attributes: true, characterData: true });
  // Also fires once at the start.
  const resizes = new ResizeObserver(schedule);
  resizes.observe(canvas);
  const pointer = new AbortController();
  // The first also fires when something appears under a pointer that rests.
  for (const type of ['pointerover', 'pointermove'] as const) {
    const options = { capture: true, signal: pointer.signal };
    canvas.addEventListener(type, (event) => uncoverText(canvas, event), options);
  }
  void document.fonts.ready.then(schedule);
  const poll = setInterval(() => {
    run();
    if (++polls === POLLS) clearInterval(poll);
  }, POLL_MS);

  return () => {
    isStopped = true;
    clearTimeout(pending);
    clearInterval(poll);
    mutations.disconnect();
    resizes.disconnect();
    pointer.abort();
  };
}

/** The button that adds a table column covers the line above the table, where a click is meant for the text. */
function uncoverText(canvas: HTMLElement, { clientX, clientY }: PointerEvent): void {
  const button = canvas.querySelector<HTMLElement>('.docx-table-insert-column');
  if (!button) return;
  const isOverText = document.elementsFromPoint(clientX, clientY).some((each) => each.matches('.layout-run-text'));
  button.style.visibility = isOverText ? 'hidden' : '';
}

function revealOverflowingTextboxes(root: Element): number {
  // Measure all before marking any, so that the page is laid out once.
  const contents = Array.from(root.querySelectorAll('.docx-drawing-textbox-content'), (content) => ({
    content,
    overflows: content.scrollHeight > content.clientHeight,
  }));
  for (const { content, overflows } of contents) {
    content.classList.toggle(OVERFLOW_CLASS, overflows);
    content.closest('.docx-drawing-textbox')?.classList.toggle(OVERFLOW_CLASS, overflows);
  }
  return contents.filter(({ overflows }) => overflows).length;
}

function dismissKnownTemplateFontNotice(root: Element): boolean {
  const notice = root.querySelector('.docx-font-notice');
  const text = notice?.querySelector('.docx-font-notice__text')?.textContent ?? '';
  const families = text.slice(text.indexOf('：') + 1).split(', ');
  const isKnown = families.every((family) => TEMPLATE_FONTS.test(family));
  return notice?.classList.toggle('word-editor-font-notice-suppressed', isKnown) ?? false;
}
