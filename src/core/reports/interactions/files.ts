/*
 * Builds the chat's file blocks from two places in an interaction: the attachments in the query's
 * metadata, and the image, file and form cards among the answer's directives. Query attachments
 * and file cards share one attachment shape, from which a missing name is filled in, and all kinds
 * end in the same step that settles the MIME type. A name may be taken from a URL, so it remains
 * outside input.
 */
import type { FileBlock } from '#shared/chat/chat';
import { fileTypeOf } from '#shared/files/preview-kinds';
import { defined, fieldsOf, itemsOf, textOf, type Fields } from '#shared/lib/fields';
import { hasHeader } from '#shared/mirror/frames';
import { FILE_INFO_HEADER } from '#shared/mirror/ids';
import { FORM_CARD_HEADER, IMAGE_CARD_HEADER } from '#shared/mirror/protocol';
import type { SyncInteractionRow } from '../topics/types.ts';
import type { ReportQueryAttachment } from '../turns/types.ts';
import { directivesOf, valueAt } from './directives.ts';
import { extensionOf, isWebUrl, nameOfUrl } from './file-names.ts';

/** Drops the items that have neither a name nor a URL. */
export function normalizeQueryAttachments(items: unknown): ReportQueryAttachment[] {
  return itemsOf(items).flatMap((item) => {
    const fileName = textOf(item.fileName) ?? '';
    const fileUrl = textOf(item.fileUrl) ?? '';
    if (!fileName && !fileUrl) return [];
    // A given type loses one leading dot, so ".pdf" becomes "pdf". Without a type, the name
    // decides, or the URL if there is no name: "a.b.docx" gives "docx". A type of just "." is
    // empty after the replacement and also falls through.
    const fileType = textOf(item.fileType)?.replace(/^\./, '') || extensionOf(fileName || nameOfUrl(fileUrl, ''));
    return [{ fileId: textOf(item.fileId) ?? '', fileName, fileUrl, fileType }];
  });
}

export function extractSyncTopicQueryAttachments(interaction: SyncInteractionRow): FileBlock[] {
  const { attachments, currentAgentAttachment } = fieldsOf(interaction.query?.metadata);
  // An `attachments` array wins even if it is empty; the other member is read only if there is no
  // such array.
  const items = Array.isArray(attachments) ? attachments : currentAgentAttachment;
  return normalizeQueryAttachments(items).map(queryAttachmentToFileBlock);
}

export function queryAttachmentToFileBlock({ fileId, fileName, fileUrl, fileType }: ReportQueryAttachment): FileBlock {
  // The fallback is used if the URL has no last path segment, for example if its path ends in a
  // slash. With the type "pdf" the name is then "file.pdf".
  const name = fileName || (fileUrl ? nameOfUrl(fileUrl, fileType ? `file.${fileType}` : 'file') : 'file');
  return fileBlock(name, fileUrl, fileId, fileType);
}

function fileBlock(name: string, url: string, fileId?: string, fileType = ''): FileBlock {
  // The stated type is looked up first, as an extension; the name is consulted only if that yields
  // no MIME type.
  const mimeType = fileTypeOf(`.${fileType}`).mime ?? fileTypeOf(name).mime;
  return defined({ type: 'file', name, url, mimeType, fileId: fileId || undefined });
}

/** Returns the files of the answer, in the order of their directives. */
export function extractSyncTopicFileBlocks(interaction: SyncInteractionRow): FileBlock[] {
  // One directive can give no block, one, or several in the case of a form card, and unknown
  // headers give none.
  return directivesOf(interaction).flatMap((directive) => {
    const payload = fieldsOf(directive.payload);
    if (hasHeader(directive, IMAGE_CARD_HEADER)) return readImageCard(fieldsOf(payload.cardParams));
    if (hasHeader(directive, FILE_INFO_HEADER)) return readFileInfo(fieldsOf(payload.fileResultInfo));
    if (hasHeader(directive, FORM_CARD_HEADER)) return readFormCard(fieldsOf(payload.executeParam));
    return [];
  });
}

function readImageCard(card: Fields): FileBlock[] {
  const url = textOf(valueAt(card, 'templateData', 'dataMap', 'ImageId'));
  return url ? [fileBlock(nameOfUrl(url, 'image.jpg'), url, textOf(card.taskImageId))] : [];
}

function readFileInfo(info: Fields): FileBlock[] {
  // The preview path is only a substitute. Without either path there is no block, unlike a query
  // attachment, which may have a name alone.
  const fileUrl = textOf(info.path) ?? textOf(info.previewPath);
  if (!fileUrl) return [];
  const fileId = textOf(info.taskFileId) ?? '';
  const fileType = textOf(info.fileType) ?? '';
  return [queryAttachmentToFileBlock({ fileId, fileName: textOf(info.fileName) ?? '', fileUrl, fileType })];
}

function readFormCard(form: Fields): FileBlock[] {
  return itemsOf(form.abilityDatas).flatMap((ability) => {
    const intent = fieldsOf(valueAt(ability, 'contentCardInfo', 'formIntentInfo'));
    const url = textOf(valueAt(intent, 'dynamicContentData', 'var_1'));
    // Other card types and addresses that don't use HTTP or HTTPS are dropped. "page.html" is the
    // name for a URL without a last path segment.
    return textOf(intent.cardType) === 'H5CARD' && isWebUrl(url) ? [fileBlock(nameOfUrl(url, 'page.html'), url)] : [];
  });
}
