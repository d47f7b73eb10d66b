/** Error code for a question, answer or file blocked by content safety. */
export const RISK_REJECTED = 'RISK_REJECTED';

/** Replaces rejected content when the service provides no message. */
export const DEFAULT_RISK_REMIND = '内容未通过安全检查，换个说法再试试吧';

export function isRiskRemindText(text: string): boolean {
  return text.trim() === DEFAULT_RISK_REMIND;
}

export const REJECTED_FILE_TEXT = '文件非法，暂不支持加载';
