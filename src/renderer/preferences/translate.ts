import { dict, type MessageKey } from './dict.ts';
import { usePreferencesStore } from './preferences.ts';

/** Returns a function that translates a message key into the user's language. */
export function useT(): (key: MessageKey) => string {
  const language = usePreferencesStore((state) => (state.language === 'en-US' ? 'en-US' : 'zh-CN'));
  return (key) => dict[key][language];
}
