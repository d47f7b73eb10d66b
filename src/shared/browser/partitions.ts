const PREVIEW_WEBVIEW_PARTITION_PREFIX = 'persist:zarn-preview-';
const BROWSER_WEBVIEW_PARTITION_KEY = 'browser';

export const previewWebviewPartition = (key: string): string => PREVIEW_WEBVIEW_PARTITION_PREFIX + key;

export const isPreviewWebviewPartition = (name: string): boolean => name.startsWith(PREVIEW_WEBVIEW_PARTITION_PREFIX);

/** Each conversation has its own cookies and storage. Saved sign-ins are found by this key, so it must never change. */
export function browserWebviewPartitionKey(conversationKey: string): string {
  const key = conversationKey.trim();
  if (!key) return BROWSER_WEBVIEW_PARTITION_KEY;
  const hash = (start: number, multiplier: number) => {
    let value = start;
    for (let index = 0; index < key.length; index += 1) value = Math.imul(value ^ key.charCodeAt(index), multiplier);
    return (value >>> 0).toString(16).padStart(8, '0');
  };
  return `browser-${hash(0x811c9dc5, 16777619)}${hash(0x9e3779b9, 2246822507)}`;
}
