import type { WebElementContextPayload } from '../chat/elements.ts';
import type { ElementRules } from './element-rules.ts';
import type { Refs } from './refs.ts';

/** Describes a picked element. It runs in web pages, so it may use only its arguments and its own body. */
export function pickerCollectElement(
  element: Element,
  rules: ElementRules,
  refs: Refs,
): Omit<WebElementContextPayload, 'tabId'> {
  const MAX_EXCERPT = 6000;
  const ATTRIBUTES = /^(?:id|class|href|src|alt|title|name|type|placeholder|role|aria-.*)$/;
  const SURROUNDINGS = 'article,section,main,form,li,tr,dialog,nav,header,footer';

  function buildXPath(): string {
    const steps: string[] = [];
    for (let level: Element | null = element; level; level = level.parentElement) {
      const id = rules.stableIdOf(level);
      if (id) return [`//*[@id="${id}"]`, ...steps].join('/');
      steps.unshift(`${rules.tagOf(level)}[${rules.indexOf(level) ?? 1}]`);
    }
    return `/${steps.join('/')}`;
  }

  function buildExcerpt(): string {
    try {
      const copy = element.cloneNode(true) as Element;
      for (const noise of copy.querySelectorAll('script, style, noscript, template, svg')) noise.remove();
      for (const field of copy.querySelectorAll('input, textarea, select')) {
        field.removeAttribute('value');
        field.textContent = '';
      }
      if (rules.isPassword(copy)) copy.removeAttribute('value');
      const html = copy.outerHTML;
      return html.length > MAX_EXCERPT ? `${html.slice(0, MAX_EXCERPT)}…（截断）` : html;
    } catch {
      return '';
    }
  }

  const text = rules.isPassword(element)
    ? '[已脱敏的密码输入框]'
    : element.matches('input, textarea')
      ? (element as HTMLInputElement).value
      : rules.collapse(rules.textOf(element)).slice(0, 200);
  const surroundings = element.parentElement?.closest(SURROUNDINGS);
  const attributes = [...element.attributes]
    .filter(({ name }) => ATTRIBUTES.test(name))
    .map(({ name, value }) => [name, value.slice(0, 300)] as const);
  const { x, y, width, height } = element.getBoundingClientRect();
  return {
    ref: refs.setPicked(element),
    pageUrl: location.href,
    pageTitle: document.title,
    tagName: rules.tagOf(element),
    role: rules.roleOf(element),
    accessibleName: rules.accessibleNameOf(element, text),
    selector: rules.selectorOf(element),
    xpath: buildXPath(),
    text: text || undefined,
    nearbyText: (surroundings && rules.collapse(rules.textOf(surroundings)).slice(0, 1000)) || undefined,
    htmlExcerpt: buildExcerpt() || undefined,
    attributes: attributes.length > 0 ? Object.fromEntries(attributes) : undefined,
    frameUrl: element.ownerDocument === document ? undefined : element.ownerDocument.URL,
    rect: { x, y, width, height },
    capturedAt: Date.now(),
  };
}
