/** The code of whatever content safety has stopped: a question, an answer, a file. */
export const RISK_REJECTED = 'RISK_REJECTED';

/** Stands in place of rejected content when the service gives no words of its own. */
export const DEFAULT_RISK_REMIND = '内容未通过安全检查，换个说法再试试吧';

export const REJECTED_FILE_TEXT = '文件非法，暂不支持加载';
