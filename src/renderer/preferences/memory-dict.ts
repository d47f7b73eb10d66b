/** Translations of the memory page's texts. */
export const memoryDict = {
  'memory.enabled': { 'zh-CN': '启用记忆', 'en-US': 'Use memory' },
  'memory.enabled.hint': {
    'zh-CN': '助手会记住你的习惯和偏好，并用在以后的任务里',
    'en-US': 'The agent remembers your habits and preferences for later tasks',
  },
  'memory.profile': { 'zh-CN': '助手记住的内容', 'en-US': 'What the agent remembers' },
  'memory.loading': { 'zh-CN': '加载中…', 'en-US': 'Loading…' },
  'memory.unread': {
    'zh-CN': '暂时读取不到助手记住的内容，请稍后重新打开这一页。',
    'en-US': "What the agent remembers can't be read now. Open this page again later.",
  },
  'memory.empty': {
    'zh-CN': '还没有记忆。完成一些任务后，或点击「编辑」告诉助手要记住什么。',
    'en-US': 'Nothing yet. Finish a few tasks, or choose Edit to say what to remember.',
  },
  'memory.fileMeta': { 'zh-CN': '{size} · 编辑于 {time}', 'en-US': '{size} · edited {time}' },
  'memory.edit': { 'zh-CN': '编辑', 'en-US': 'Edit' },
  'memory.edit.close': { 'zh-CN': '收起', 'en-US': 'Hide' },
  'memory.edit.placeholder': {
    'zh-CN': '告诉助手要记住或忘记什么',
    'en-US': 'Tell the agent what to remember or forget',
  },
  'memory.edit.send': { 'zh-CN': '发送', 'en-US': 'Send' },
  'memory.edit.limit': { 'zh-CN': '最多输入 {count} 个字', 'en-US': 'At most {count} characters' },
  'memory.reset': { 'zh-CN': '重置', 'en-US': 'Reset' },
  'memory.resetting': { 'zh-CN': '正在重置…', 'en-US': 'Resetting…' },
  'memory.reset.title': { 'zh-CN': '重置记忆？', 'en-US': 'Reset the memory?' },
  'memory.reset.desc': {
    'zh-CN': '助手记住的全部内容都会被删除，且无法恢复。任务记录不受影响。',
    'en-US': 'Everything that the agent remembers is deleted for good. Your tasks are kept.',
  },
  'memory.reset.confirm': { 'zh-CN': '确认重置', 'en-US': 'Reset' },
  'memory.reset.cancel': { 'zh-CN': '取消', 'en-US': 'Cancel' },
  'memory.toast.toggleOn': { 'zh-CN': '记忆已开启', 'en-US': 'Memory is on' },
  'memory.toast.toggleOff': { 'zh-CN': '记忆已关闭', 'en-US': 'Memory is off' },
  'memory.toast.reset': { 'zh-CN': '记忆已重置', 'en-US': 'The memory was reset' },
  'memory.toast.saving': { 'zh-CN': '正在更新记忆…', 'en-US': 'Updating the memory…' },
  'memory.toast.edited': { 'zh-CN': '记忆已更新', 'en-US': 'The memory was updated' },
  'memory.error.outcomeUnknown': {
    'zh-CN': '暂时无法确认是否成功，请稍后查看，再决定是否重试',
    'en-US': 'The result is not known yet. Check again before you retry',
  },
  'memory.error.storeFailed': { 'zh-CN': '这条记忆没有保存，请重试', 'en-US': 'This was not saved. Please try again' },
  'memory.error.triggerFailed': {
    'zh-CN': '已保存，但内容还没有更新，请稍后查看',
    'en-US': 'Saved, but the text is not updated yet. Check again later',
  },
  'memory.error.unknown': {
    'zh-CN': '记忆操作失败，请稍后重试',
    'en-US': 'Something went wrong with the memory. Try again later',
  },
  'memory.error.badRequest': {
    'zh-CN': '请求有误，请修改后重试',
    'en-US': 'The request is invalid. Change it and try again',
  },
  'memory.error.contentTooLong': {
    'zh-CN': '内容太长，请缩短后重试',
    'en-US': 'The text is too long. Shorten it and try again',
  },
  'memory.error.contentInvalidCharacters': {
    'zh-CN': '内容含有无效字符，请修改后重试',
    'en-US': 'The text contains invalid characters',
  },
  'memory.error.invalidMemoryContent': {
    'zh-CN': '这类内容不能存入记忆',
    'en-US': "This kind of content can't be remembered",
  },
  'memory.error.operationFailed': {
    'zh-CN': '记忆服务没有完成操作，请稍后重试',
    'en-US': 'The memory service did not finish. Try again later',
  },
  'memory.error.stateError': {
    'zh-CN': '记忆状态异常，请重启应用后重试',
    'en-US': 'The memory is in a bad state. Restart the app and try again',
  },
  'memory.error.notReady': {
    'zh-CN': '记忆服务还在启动，请稍后重试',
    'en-US': 'The memory service is still starting. Try again later',
  },
  'memory.error.unavailable': {
    'zh-CN': '记忆服务暂不可用，请稍后重试',
    'en-US': 'The memory service is unavailable. Try again later',
  },
  'memory.error.transportError': {
    'zh-CN': '与记忆服务的连接中断，请稍后重试',
    'en-US': 'The connection to the memory service was lost. Try again later',
  },
  'memory.error.rpcTimeout': {
    'zh-CN': '记忆服务没有响应，请稍后重试',
    'en-US': 'The memory service did not respond. Try again later',
  },
  'memory.error.rpcFailed': {
    'zh-CN': '记忆服务拒绝了请求，请稍后重试',
    'en-US': 'The memory service rejected the request. Try again later',
  },
  'memory.error.connectTimeout': {
    'zh-CN': '连接记忆服务超时，请稍后重试',
    'en-US': 'Connecting to the memory service timed out. Try again later',
  },
  'memory.error.nativeInvalidResult': {
    'zh-CN': '记忆服务返回了无效的结果，请稍后重试',
    'en-US': 'The memory service returned an invalid result. Try again later',
  },
  'memory.error.busy': { 'zh-CN': '记忆服务正忙，请稍后重试', 'en-US': 'The memory service is busy. Try again later' },
  'memory.error.scopeDenied': {
    'zh-CN': '没有权限修改这部分记忆',
    'en-US': 'You are not allowed to change this part of the memory',
  },
  'memory.error.unsupportedCharacters': {
    'zh-CN': '内容含有不支持的字符，请修改后重试',
    'en-US': 'The text contains unsupported characters',
  },
  'memory.error.unrecognizedMemory': {
    'zh-CN': '没有识别出要记住的内容，请换个说法',
    'en-US': 'Nothing to remember was recognized. Try other words',
  },
};
