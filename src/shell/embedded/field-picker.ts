const PICKER_EVENT = 'pelvodevu-picker';

/**
 * Runs in the page's own world, and tells the helper when the page itself opens a field's picker. The browser refuses
 * file pickers without a field while it reports those with one. Without these functions, pages use a field instead.
 */
export const REPORTED_PICKERS = `
for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) delete globalThis[name];
for (const { prototype } of [HTMLInputElement, HTMLSelectElement]) {
  prototype.showPicker = new Proxy(prototype.showPicker, {
    apply(show, field, args) {
      const request = new Event('${PICKER_EVENT}', { bubbles: true, cancelable: true, composed: true });
      return field.dispatchEvent(request) ? Reflect.apply(show, field, args) : undefined;
    },
  });
}`;

/**
 * Part of the helper, and uses its `emit` and `entries`. Asks the window to show a field's list, calendar or colours, because the
 * browser draws these in windows of their own, which frames don't contain.
 */
export const FIELD_PICKER = `
  const LISTS = 'select:not([multiple], [size])';
  const CALENDARS = 'input:is([type=date], [type=time], [type=month], [type=week], [type=datetime-local]):not([readonly])';
  const SUGGESTING = 'input[list]:not([readonly], [type=color], [type=range], ' + CALENDARS + ')';
  const PICKABLE = LISTS + ', input[type=color], ' + CALENDARS + ', ' + SUGGESTING;
  const optionsOf = (element) => [...(element.options || (element.matches(SUGGESTING) && element.list?.options) || [])];
  let field;
  const openPicker = (event) => {
    const options = optionsOf(field);
    const isList = field.matches(LISTS) || options.length > 0;
    // The field suggests nothing.
    if (!isList && !field.matches('input[type=color], ' + CALENDARS)) return;
    event.preventDefault();
    emit({
      type: 'pick',
      field: isList ? 'select' : field.type,
      value: isList ? String(field.selectedIndex ?? options.findIndex(({ value }) => value === field.value)) : field.value,
      limits: { min: field.min ?? '', max: field.max ?? '', step: field.step ?? '' },
      options: options.map((option) => ({
        text: option.label || option.value,
        group: option.parentElement.label ?? '',
        isDisabled: option.disabled || option.parentElement.disabled === true,
        isHidden: field.matches(LISTS) && getComputedStyle(option).display === 'none',
      })),
    });
  };
  const onClick = (event) => {
    const isOnIcon = event.offsetX > field.clientWidth - 24;
    if (event.currentTarget === field && (isOnIcon || !field.matches(CALENDARS + ', ' + SUGGESTING))) openPicker(event);
  };
  const onPress = (event) => {
    const { currentTarget } = event;
    field = undefined;
    // The page may show a list of its own instead.
    if (event.defaultPrevented || event.button !== 0) return;
    field = currentTarget;
    field.addEventListener('click', onClick);
    if (!field.matches(LISTS)) return;
    event.preventDefault();
    field.focus({ preventScroll: true });
  };
  addEventListener('mousedown', (event) => {
    const target = event.composedPath()[0];
    // At the field itself, because ancestors often stop the event.
    if (target instanceof Element && target.matches(PICKABLE)) {
      target.addEventListener('mousedown', onPress, { once: true });
    }
  }, true);
  addEventListener('keydown', (event) => {
    const target = event.composedPath()[0];
    if (!(target instanceof Element)) return;
    const opensList = event.key === ' ' || event.key === 'F4' || (event.altKey && /^Arrow(Up|Down)$/.test(event.key));
    const opensSuggestions = event.key === 'ArrowDown' && target.matches(SUGGESTING);
    if (!opensSuggestions && !(opensList && target.matches(LISTS))) return;
    field = target;
    openPicker(event);
  }, true);
  addEventListener('${PICKER_EVENT}', (event) => {
    const target = event.composedPath()[0];
    if (!(target instanceof Element) || !target.matches(PICKABLE)) return;
    field = target;
    openPicker(event);
  }, true);
  globalThis.pickedField = () => field;
  globalThis.choose = (value) => {
    entries.add(field);
    if (field.matches(LISTS)) field.selectedIndex = Number(value);
    else field.value = optionsOf(field)[value]?.value ?? value;
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  };
`;

export const chooseScript = (value: string) => `choose(${JSON.stringify(value)})`;
