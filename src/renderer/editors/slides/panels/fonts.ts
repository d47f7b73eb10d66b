import { DEFAULT_FONT } from '../text/layout.ts';

const FONTS = [
  ...'宋体 黑体 楷体 仿宋 等线 华文细黑 华文楷体 思源黑体 思源宋体 Arial Calibri Georgia Verdana Consolas'.split(' '),
  'Times New Roman',
  'Noto Sans CJK SC',
  'Noto Serif CJK SC',
];

let installed: string[] | undefined;

/** A font is installed if text set in it differs in width from text in a fallback. */
export function installedFonts(): string[] {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!;
  const widthIn = (family: string) => {
    context.font = `72px ${family}`;
    return context.measureText('字体 mmwil 10').width;
  };
  const isInstalled = (font: string) =>
    ['monospace', 'serif'].some((fallback) => widthIn(`"${font}", ${fallback}`) !== widthIn(fallback));
  return (installed ??= [DEFAULT_FONT, ...FONTS.filter(isInstalled)]);
}
