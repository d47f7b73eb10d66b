/** The gallery names its categories freely, so the outline is chosen by a word in the name. */
const OUTLINES: [word: RegExp, path: string][] = [
  [/表|数据/, 'M4 4h16v16H4zM4 10h16M4 15h16M10 4v16'],
  [/代码|开发|编程/, 'M8 7l-5 5 5 5M16 7l5 5-5 5'],
  [/查|搜|研/, 'M4 11a7 7 0 1 0 14 0 7 7 0 0 0-14 0M16 16l5 5'],
  [/资料|文件/, 'M3 5h7l2 3h9v11H3z'],
  [/图|画|设计/, 'M4 4h16v16H4zM4 17l6-6 10 8M15 8h1'],
  [/页|演示|幻灯/, 'M3 5h18v14H3zM3 9h18'],
  [/写|文/, 'M4 20l1-5L16 4l4 4L9 19zM13 20h7'],
];
const OTHER = 'M4 4h6v6H4zM14 4h6v6h-6zM4 14h6v6H4zM14 14h6v6h-6z';

/** Returns a CSS image, to be used as a mask. */
export function categoryIconSvg(name: string): string {
  const path = OUTLINES.find(([word]) => word.test(name))?.[1] ?? OTHER;
  const stroke = "fill='none' stroke='black' stroke-width='2' stroke-linejoin='round' stroke-linecap='round'";
  const svg = `<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24' ${stroke}><path d='${path}'/></svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`;
}
