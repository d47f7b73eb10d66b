import {
  FEEDBACK_ATTACHMENT_MAX_BYTES,
  FEEDBACK_ATTACHMENT_MAX_COUNT as MAX_ATTACHMENTS,
  FEEDBACK_ATTACHMENT_TYPES,
  type FeedbackSubmitResult,
} from '#shared/bridge/feedback';

/** Read when attached, so later changes to the file have no effect. */
export interface FeedbackImage {
  id: string;
  name: string;
  mime: string;
  /** A data URL, used for both the preview and the upload. */
  previewUrl: string;
}

const MIME_EXT: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
};

/** Returns the files to attach. Copied cells and documents also come as a picture, but the user wants their text. */
export function pastedFiles(clipboard: Pick<DataTransfer, 'files' | 'types' | 'getData'>): File[] {
  const isFormattedText = clipboard.types.includes('text/html') && clipboard.getData('text/plain').trim() !== '';
  return isFormattedText ? [] : [...clipboard.files];
}

/** Returns the files that can be attached, and the reason why the last rejected one can't. */
export function acceptFiles(files: readonly File[], attached: number) {
  const accepted: { file: File; name: string }[] = [];
  let refusal = '';
  for (const file of files) {
    const count = attached + accepted.length;
    if (count >= MAX_ATTACHMENTS) {
      refusal = `最多添加 ${MAX_ATTACHMENTS} 张图片`;
      break;
    }
    if (!FEEDBACK_ATTACHMENT_TYPES.includes(file.type)) refusal = '仅支持图片附件（png/jpg/gif/webp/bmp）';
    else if (file.size > FEEDBACK_ATTACHMENT_MAX_BYTES) refusal = '单张图片不能超过 10MB';
    else accepted.push({ file, name: file.name || `粘贴图片-${count + 1}.${MIME_EXT[file.type] ?? 'png'}` });
  }
  return { accepted, refusal };
}

export function readImage({ file, name }: { file: File; name: string }): Promise<FeedbackImage> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () =>
      resolve({ id: crypto.randomUUID(), name, mime: file.type, previewUrl: reader.result as string });
    reader.onerror = () => reject(new Error(`图片读取失败：${name}`));
    reader.readAsDataURL(file);
  });
}

/** Logs and images follow the submitted text, and only those that the service has asked for. */
export function describeUploads(
  hasLogs: boolean,
  imageCount: number,
  { uploadUrl, attachmentUploadList = [] }: FeedbackSubmitResult,
): string {
  const wanted = Math.min(imageCount, attachmentUploadList.filter((target) => target.uploadUrl).length);
  const listOf = (logs: boolean, images: number) =>
    [logs && '日志', images > 0 && `${images} 张图片`].filter(Boolean).join('和 ');
  const sent = listOf(hasLogs && !!uploadUrl, wanted);
  const left = listOf(hasLogs && !uploadUrl, imageCount - wanted);
  return [sent && `${sent}正在后台上传`, left && `${left}没有上传`].filter(Boolean).join('，');
}

export function toAttachment({ name, mime, previewUrl }: FeedbackImage) {
  return { name, mime, data: previewUrl.slice(previewUrl.indexOf(',') + 1) };
}
