import type { PptxFiles } from '@aiden0z/pptx-renderer';
import { editXmlParts } from './resources.ts';
import './text-flow.css';

const TEXT_BOX = /<a:bodyPr\b([^<>]*?)(?:\/>|>([^]*?)<\/a:bodyPr>)/g;
const FIT = /<a:(normAutofit|spAutoFit|noAutofit)\b([^<>]*?)(?:\/>|><\/a:\1>)/;
const TEXT_BODY = /<([ap]):txBody>[^]*?<\/\1:txBody>/g;
const NUMBERED = / startAt="\d+" fileStart="(\d*)"/;
const MAX_COLUMNS = 4;

/**
 * The renderer breaks words anywhere if a text has this attribute, as most presentations from old programs do. And it
 * shrinks a text that is too long for its box until each paragraph fits on one line. The style sheet keeps such texts
 * wrapped while they are measured, and sets their columns, which the renderer doesn't know. It finds them by their line
 * height, to which this adds an odd fraction with the number of columns.
 */
export function repairTextFlow(files: PptxFiles): void {
  editXmlParts(files, (xml) => numberLists(xml.replaceAll(' eaLnBrk="0"', '').replace(TEXT_BOX, markTextBox)));
}

/**
 * The renderer begins a list anew with each paragraph that names its start, and never otherwise. So each gets its number,
 * next to the start that the file gives it. With that, texts can be numbered again once their paragraphs have changed.
 */
export const numberLists = (xml: string): string =>
  xml.includes('<a:buAutoNum') ? xml.replace(TEXT_BODY, numberParagraphs) : xml;

function numberParagraphs(body: string): string {
  /** By level. */
  let lists: { kind: string; next: number }[] = [];
  return body.replace(/<a:p[\s>][^]*?<\/a:p>/g, (paragraph) => {
    if (!/<a:t[\s>]/.test(paragraph)) return paragraph;
    const level = Number(/<a:pPr\b[^<>]*\slvl="(\d)"/.exec(paragraph)?.[1] ?? 0);
    const [found] = /<a:buAutoNum\b[^<>]*>/.exec(paragraph) ?? [];
    const kind = found?.replace(NUMBERED, (_, start: string) => start && ` startAt="${start}"`);
    const list = lists[level];
    lists = lists.slice(0, level);
    if (!found || !kind) return paragraph;
    const [own = '', start = ''] = /\sstartAt="(\d+)"/.exec(kind) ?? [];
    const number = list?.kind === kind ? list.next : Number(start || 1);
    lists[level] = { kind, next: number + 1 };
    const numbered = kind.replace(own, '').replace('<a:buAutoNum', `$& startAt="${number}" fileStart="${start}"`);
    return paragraph.replace(found, numbered);
  });
}

function markTextBox(box: string, attributes: string, content = ''): string {
  const columns = Math.min(MAX_COLUMNS, Number(/\snumCol="(\d+)"/.exec(attributes)?.[1] ?? 1));
  const [fit = '', kind, settings = ''] = FIT.exec(content) ?? [];
  if (columns < 2 && (kind !== 'normAutofit' || attributes.includes(' wrap="none"'))) return box;
  const reduction = /\slnSpcReduction="(\d+)"/.exec(settings);
  const rest = reduction ? settings.replace(reduction[0], '') : settings;
  const marked = `<a:normAutofit${rest} lnSpcReduction="${Number(reduction?.[1] ?? 0) + columns}"/>`;
  return `<a:bodyPr${attributes}>${fit ? content.replace(fit, marked) : content + marked}</a:bodyPr>`;
}
