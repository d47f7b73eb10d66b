import { dict, type MessageKey } from './dict.ts';
import { usePreferencesStore } from './preferences.ts';

/** The text of a message key in the user's language. */
export function useT(): (key: MessageKey) => string {
  const language = usePreferencesStore((state) => (state.language === 'en-US' ? 'en-US' : 'zh-CN'));
  return (key) => dict[key][language];
}
