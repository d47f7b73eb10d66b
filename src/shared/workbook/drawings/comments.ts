/*
 * Lists the comments of a sheet with their cells, gathering a text that is split into several
 * pieces until the comment closes.
 */
import { streamXml } from '../../files/xml-stream.ts';
import { type CellAddress, matchCellAddress } from '../address.ts';
import type { SheetComment } from './types.ts';

/** Skips a comment that names no valid cell. */
export function parseComments(xml: string): SheetComment[] {
  const comments: SheetComment[] = [];
  // Comments refer to their author by place, so empty names are kept too.
  const authors: string[] = [];
  let cell: CellAddress | undefined;
  let authorIndex = -1;
  let text = '';
  streamXml(xml, {
    open(name, { ref = '', authorId }) {
      if (name === 'comment') [cell, authorIndex, text] = [matchCellAddress(ref), Number(authorId), ''];
    },
    close(name, content) {
      if (name === 'author') authors.push(content);
      else if (name === 't') text += content;
      else if (name === 'comment' && cell) {
        // An empty name or an index outside the list gives no author.
        comments.push({ ...cell, comment: { author: authors[authorIndex] || undefined, text } });
      }
    },
  });
  return comments;
}
