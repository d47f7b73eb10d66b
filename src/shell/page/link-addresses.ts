const addresses = new WeakMap<Element, string>();
/** The tooltips that `showTarget` has set. */
const targets = new WeakMap<Element, string>();

/**
 * The browser shows the address of a hovered or focused link in a bubble, and no setting turns that off. So such a link
 * loses its `href`, and has it back only while a click on it is handled or it is copied.
 */
export function hideLinkAddresses(): void {
  for (const type of ['mousemove', 'mouseover', 'focusin']) {
    addEventListener(type, (event) => hide(linkOf(event)), true);
  }
  for (const type of ['click', 'auxclick']) addEventListener(type, restoreForClick, true);
  addEventListener('copy', restoreForCopy, true);
  addEventListener('keydown', (event) => {
    const link = linkOf(event);
    if (event.key !== 'Enter' || event.defaultPrevented || !link || !addresses.has(link)) return;
    event.preventDefault();
    link.click();
  });
}

function linkOf(event: Event): HTMLAnchorElement | undefined {
  return event.composedPath().find((target) => target instanceof HTMLAnchorElement);
}

function hide(link: HTMLAnchorElement | undefined): void {
  const address = link?.getAttribute('href');
  if (!link || typeof address !== 'string') return;
  showTarget(link);
  addresses.set(link, address);
  // Without an address it would be neither focusable nor announced as a link.
  if (!link.hasAttribute('tabindex')) link.tabIndex = 0;
  link.role ??= 'link';
  link.removeAttribute('href');
}

/** The text of a link in a document may name another site, so the tooltip tells where it leads. */
function showTarget(link: HTMLAnchorElement): void {
  const { title, href } = link;
  if (title && title !== targets.get(link)) return;
  // An address may be invalid, such as "http://localhost:PORT" in a manual.
  const target = /^(?:https?|mailto):/i.test(href) && URL.parse(href)?.origin !== location.origin ? href : '';
  if (target !== title) link.title = target;
  targets.set(link, target);
}

function restoreForClick(event: Event): void {
  const link = linkOf(event);
  const address = link && addresses.get(link);
  if (!link || address === undefined || link.hasAttribute('href')) return;
  link.setAttribute('href', address);
  // The bubble would show an address that is still there when the click ends, so this doesn't wait for the timer unless
  // the browser itself has to follow the link. Listeners run in the order in which they were added.
  addEventListener(event.type, () => event.defaultPrevented && hide(link), { once: true });
  setTimeout(() => hide(link));
}

function restoreForCopy(): void {
  for (const link of document.querySelectorAll<HTMLAnchorElement>('a:not([href])')) {
    const address = addresses.get(link);
    if (address === undefined) continue;
    link.setAttribute('href', address);
    setTimeout(() => hide(link));
  }
}
