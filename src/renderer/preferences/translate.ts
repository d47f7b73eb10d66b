import { dict, type MessageKey } from './dict.ts';
import { type Language, usePreferencesStore } from './preferences.ts';

function textIn(language: Language, key: MessageKey): string {
  return dict[key][language === 'en-US' ? 'en-US' : 'zh-CN'];
}

/** Returns a function that translates a message key into the user's language. */
export function useT(): (key: MessageKey) => string {
  const language = usePreferencesStore((state) => state.language);
  return (key) => textIn(language, key);
}

/** Like `useT`, for code outside views. */
export function translate(key: MessageKey): string {
  return textIn(usePreferencesStore.getState().language, key);
}
