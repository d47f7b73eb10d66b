import { withPercentSigns } from '#shared/markdown/math-syntax';
import { zarn } from '../bridge/zarn.ts';
import type { DiagramKind } from './code-languages.ts';
import { sanitizeSvgForPreview } from './sanitize-svg.ts';

/** Returns SVG, or HTML for a formula. Returns undefined when no PlantUML server is configured. */
export async function renderDiagram(kind: DiagramKind, code: string): Promise<string | undefined> {
  switch (kind) {
    case 'svg':
      return sanitizeSvgForPreview(code);
    case 'mermaid':
      return renderMermaid(code);
    case 'math':
      return (await import('./render-latex.ts')).renderLatex(withPercentSigns(withoutDelimiters(code)), true);
    case 'plantuml': {
      const result = await zarn.diagrams.fetchPlantUmlSvg(code);
      if (result.ok) return sanitizeSvgForPreview(result.svg);
      if (result.reason === 'no-server') return undefined;
      throw new Error(`plantuml ${result.reason}`);
    }
  }
}

/** Models often repeat the delimiters inside the fence. */
function withoutDelimiters(tex: string): string {
  const [, display, bracketed, inline] = /^(?:\$\$([^$]+)\$\$|\\\[([^]+)\\\]|\$([^$]+)\$)$/.exec(tex.trim()) ?? [];
  return display ?? bracketed ?? inline ?? tex;
}

async function renderMermaid(source: string): Promise<string> {
  const { default: mermaid } = await import('mermaid');
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    theme: 'base',
    suppressErrorRendering: true,
  });
  const id = `mmd-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
  const { svg, diagramType } = await mermaid.render(id, source).catch((cause: unknown) => {
    throw new Error('mermaid render error', { cause });
  });
  if (diagramType === 'error') throw new Error('mermaid render error');
  // Mermaid names a diagram only if its source has a title. That name takes precedence over this one.
  const named = withoutWebPictures(svg).replace('<svg ', '<svg aria-label="图形" ');
  // The role "img" would hide a diagram's links from screen readers.
  return /<a\s/.test(svg) ? named.replace('role="img"', 'role="group"') : named;
}

/** The drawing becomes part of the page, which would request a picture from any host that the answer names. */
function withoutWebPictures(svg: string): string {
  if (!/<(?:image|img)\b/i.test(svg)) return svg;
  const { body } = new DOMParser().parseFromString(svg, 'text/html');
  for (const picture of body.querySelectorAll('image, img')) {
    const address = picture.getAttribute('href') ?? picture.getAttribute('xlink:href') ?? picture.getAttribute('src');
    if (!address?.startsWith('data:')) picture.remove();
  }
  return body.innerHTML;
}
