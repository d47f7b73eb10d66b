import type { PptxFiles } from '@aiden0z/pptx-renderer';
import { editXmlParts } from './resources.ts';
import './text-flow.css';

const SHRINKING_TEXT = /(<a:bodyPr\b(?![^<>]*\swrap="none")[^<>]*>\s*<a:normAutofit\b)([^<>]*?)(?=\/?>)/g;

/**
 * The renderer breaks words anywhere if a text has this attribute, as most presentations from old programs do. And it
 * shrinks a text that is too long for its box until each paragraph fits on one line. The style sheet keeps such texts
 * wrapped while they are measured. It finds them by their line height, to which this adds an odd fraction.
 */
export function repairTextFlow(files: PptxFiles): void {
  editXmlParts(files, (xml) =>
    xml.replaceAll(' eaLnBrk="0"', '').replace(SHRINKING_TEXT, (_, start: string, attributes: string) => {
      const reduction = /\slnSpcReduction="(\d+)"/.exec(attributes);
      const rest = reduction ? attributes.replace(reduction[0], '') : attributes;
      return `${start}${rest} lnSpcReduction="${Number(reduction?.[1] ?? 0) + 1}"`;
    }),
  );
}
