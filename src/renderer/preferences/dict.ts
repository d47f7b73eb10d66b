/** What the settings say, in both languages. */
export const dict = {
  'settings.title': { 'zh-CN': '设置', 'en-US': 'Settings' },
  'settings.preferences': { 'zh-CN': '偏好', 'en-US': 'Preferences' },
  'settings.models': { 'zh-CN': '模型服务', 'en-US': 'Model service' },
  'settings.account': { 'zh-CN': '账号', 'en-US': 'Account' },
  'preferences.theme': { 'zh-CN': '外观', 'en-US': 'Appearance' },
  'preferences.theme.light': { 'zh-CN': '浅色', 'en-US': 'Light' },
  'preferences.theme.dark': { 'zh-CN': '深色', 'en-US': 'Dark' },
  'preferences.language': { 'zh-CN': '语言', 'en-US': 'Language' },
  'preferences.fontSize': { 'zh-CN': '字号', 'en-US': 'Text size' },
  'preferences.fontSize.small': { 'zh-CN': '小', 'en-US': 'Small' },
  'preferences.fontSize.default': { 'zh-CN': '默认', 'en-US': 'Default' },
  'preferences.fontSize.large': { 'zh-CN': '大', 'en-US': 'Large' },
} satisfies Record<string, Record<'zh-CN' | 'en-US', string>>;
