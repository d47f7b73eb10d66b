import type { FieldPicker } from '#shared/desktop/embedded';

/** Opens the window's own picker over a field of the page. It closes when the returned element loses the focus. */
export function showFieldPicker(
  surface: HTMLElement,
  { field, value, limits, options, box }: FieldPicker,
  choose: (value: string) => void,
): void {
  const element = field === 'select' ? createList(options) : Object.assign(document.createElement('input'), limits);
  if (element instanceof HTMLInputElement) element.type = field;
  element.value = value;
  element.ariaLabel = '选择';
  element.style.cssText = 'position: absolute; opacity: 0; pointer-events: none';
  for (const [name, pixels] of Object.entries(box)) element.style.setProperty(name, `${pixels}px`);
  const previous = document.activeElement as HTMLElement;
  const close = () => previous.focus({ preventScroll: true });

  element.addEventListener('blur', () => element.remove());
  element.addEventListener('change', () => {
    choose(element.value);
    if (field === 'select') close();
  });
  element.addEventListener('keydown', (event: Event) => {
    if (!['Tab', 'Escape'].includes((event as KeyboardEvent).key)) return;
    event.preventDefault();
    close();
  });
  surface.append(element);
  element.focus({ preventScroll: true });
  try {
    element.showPicker();
  } catch {
    // The browser wants a recent click of the user.
    close();
  }
}

function createList(options: FieldPicker['options']): HTMLSelectElement {
  const list = document.createElement('select');
  let group: HTMLElement = list;
  options.forEach(({ text, group: label, isDisabled, isHidden }, index) => {
    if (label !== (group as Partial<HTMLOptGroupElement>).label) {
      group = label ? Object.assign(document.createElement('optgroup'), { label }) : list;
      if (label) list.append(group);
    }
    const option = new Option(text, String(index));
    option.disabled = isDisabled;
    option.hidden = isHidden;
    group.append(option);
  });
  return list;
}
