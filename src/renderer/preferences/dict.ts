/** What the settings say, in both languages. */
export const dict = {
  'settings.title': { 'zh-CN': '设置', 'en-US': 'Settings' },
  'settings.close': { 'zh-CN': '关闭', 'en-US': 'Close' },
  'settings.preferences': { 'zh-CN': '偏好', 'en-US': 'Preferences' },
  'settings.models': { 'zh-CN': '模型服务', 'en-US': 'Model service' },

  'preferences.theme': { 'zh-CN': '外观', 'en-US': 'Appearance' },
  'preferences.theme.light': { 'zh-CN': '浅色', 'en-US': 'Light' },
  'preferences.theme.dark': { 'zh-CN': '深色', 'en-US': 'Dark' },
  'preferences.fontSize': { 'zh-CN': '字号', 'en-US': 'Text size' },
  'preferences.fontSize.small': { 'zh-CN': '小', 'en-US': 'Small' },
  'preferences.fontSize.default': { 'zh-CN': '默认', 'en-US': 'Default' },
  'preferences.fontSize.large': { 'zh-CN': '大', 'en-US': 'Large' },
  'preferences.language': { 'zh-CN': '语言', 'en-US': 'Language' },
  'preferences.language.hint': { 'zh-CN': '目前用于设置页面', 'en-US': 'Used by the settings so far' },

  'models.hint': {
    'zh-CN': '助手用哪个模型回答。密钥只保存在系统的安全存储里。',
    'en-US': 'The model that answers. The key is kept in the secure storage of the system only.',
  },
  'models.apiBase': { 'zh-CN': '接口地址', 'en-US': 'Address' },
  'models.apiBase.hint': { 'zh-CN': '兼容对话补全格式的服务', 'en-US': 'A service that speaks chat completions' },
  'models.apiKey': { 'zh-CN': '密钥', 'en-US': 'Key' },
  'models.apiKey.stored': { 'zh-CN': '已保存，不填写则不变', 'en-US': 'Stored; leave empty to keep it' },
  'models.default': { 'zh-CN': '默认模型', 'en-US': 'Default model' },
  'models.list': { 'zh-CN': '可选模型', 'en-US': 'Models on offer' },
  'models.list.hint': { 'zh-CN': '每行一个模型名', 'en-US': 'One name on each line' },
  'models.headers': { 'zh-CN': '自定义 Header', 'en-US': 'Custom headers' },
  'models.headers.hint': { 'zh-CN': 'JSON 对象，可不填', 'en-US': 'A JSON object, or nothing' },
  'models.save': { 'zh-CN': '保存', 'en-US': 'Save' },
  'models.saving': { 'zh-CN': '保存中…', 'en-US': 'Saving…' },
  'models.saved': { 'zh-CN': '已保存', 'en-US': 'Saved' },
  'models.loadFailed': { 'zh-CN': '设置读取失败', 'en-US': 'The settings could not be read' },
  'models.retry': { 'zh-CN': '重试', 'en-US': 'Try again' },
} satisfies Record<string, Record<'zh-CN' | 'en-US', string>>;

/**
 * The union of the keys above, derived from the object so that the two can't drift apart. This
 * relies on satisfies: annotating dict as a Record with string keys would widen this type to
 * string, and a misspelled key such as 'models.sav' would pass. The same check demands both
 * languages, so an entry with just 'zh-CN' doesn't compile. Renaming a key here turns each use of
 * the old name through this type into a compile error, which shows what to update. A plain string
 * isn't assignable to the union, so a key computed at run time has to be narrowed first.
 */
export type MessageKey = keyof typeof dict;
