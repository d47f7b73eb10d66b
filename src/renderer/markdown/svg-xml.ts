/**
 * Mermaid returns HTML syntax, such as `<br>` and `&nbsp;`, which is not valid in an SVG file, and colours that only a
 * browser can compute. Office programs would draw black boxes.
 */
export function toXml(html: string): string {
  const svg = new DOMParser().parseFromString(html, 'text/html').querySelector('svg')!;
  const frame = document.createElement('div');
  frame.hidden = true;
  // Other programs show it on white.
  frame.dataset.theme = 'light';
  frame.append(svg);
  document.body.append(frame);
  for (const element of [svg, ...svg.querySelectorAll<SVGElement>('*')]) {
    const computed = (name: string) => plainColor(getComputedStyle(element).getPropertyValue(name));
    for (const { name, value } of element.attributes) {
      if (name !== 'style' && value.includes('var(')) element.setAttribute(name, computed(name));
    }
    for (const name of Array.from(element.style)) {
      const isComputed = !name.startsWith('--') && element.style.getPropertyValue(name).includes('var(');
      if (isComputed) element.style.setProperty(name, computed(name));
    }
  }
  for (const name of Array.from(svg.style)) if (name.startsWith('--')) svg.style.removeProperty(name);
  frame.remove();
  return new XMLSerializer().serializeToString(svg);
}

/** Browsers compute a mixed colour as "color(srgb 1 0.9 0.8)". */
function plainColor(value: string): string {
  return value.replace(/color\(srgb ([^/)]+)[^)]*\)/, (_, parts: string) => {
    const channels = parts
      .trim()
      .split(' ')
      .map((part) => Math.round(Math.min(1, Math.max(0, Number(part))) * 255));
    return `rgb(${channels.join(', ')})`;
  });
}
