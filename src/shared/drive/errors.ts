import { DRIVE_NETWORK_ERROR } from './texts.ts';

const RAW_MAX = 80;

interface CloudEntryError {
  /** The entry no longer exists in the cloud. */
  gone: boolean;
  /** `message` is a fixed sentence, not the raw text. */
  known: boolean;
  uploadBlocked: boolean;
  message: string;
}

/** The first match decides. */
const RULES: [RegExp, string, Partial<CloudEntryError>?][] = [
  [/^$/, '操作失败，请稍后重试'],
  [/\b404\b|CONTENT_NOT_FOUND/i, '该条目在云端已不存在（可能已被删除或移动）', { gone: true }],
  [/\b409\b|ALREADY_EXISTS|CONFLICT/i, '云端已有同名文件或文件夹，换个名字再试'],
  [
    /UPLOAD_FORBIDDEN|upload controlled|BUSINESS_MODEL_CHANGE/i,
    '云空间当前限制上传（权益到期或受限），续费或恢复后可再试',
    { uploadBlocked: true },
  ],
  [/\b401\b|UNAUTHORIZED|INVALID_TOKEN|TOKEN_EXPIRED/i, '云空间登录态已失效，请重新登录后再试'],
  [/云空间授权/, '云空间暂时未授权，请重新登录后再试'],
  [/\b403\b|FORBIDDEN|PERMISSION|NOT_ALLOWED/i, '没有权限操作该条目'],
  [/\b429\b|TOO_MANY|RATE_LIMIT/i, '云端请求过于频繁，稍后再试'],
  [/\b5\d\d\b/, '云端服务暂时不可用，请稍后重试'],
];

export function describeCloudEntryError(raw: string): CloudEntryError {
  const text = raw.trim();
  const [, message, flags] = RULES.find(([pattern]) => pattern.test(text)) ?? [];
  const shortened = text.length > RAW_MAX ? `${text.slice(0, RAW_MAX)}…` : text;
  return { gone: false, uploadBlocked: false, known: message !== undefined, message: message ?? shortened, ...flags };
}

/** Returns one sentence for a failure. A download lists the error of each try, and a raw one comes from the network. */
export function explainFailure(raw: string): string {
  const { message } = describeCloudEntryError(raw.split('；').at(-1) ?? '');
  return /\p{Script=Han}/u.test(message) ? message : DRIVE_NETWORK_ERROR;
}
