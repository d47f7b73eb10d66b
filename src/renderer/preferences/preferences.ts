import { create } from 'zustand';

export type Theme = 'light' | 'dark';
export type Language = 'zh-CN' | 'en-US';
export type FontSize = 'small' | 'default' | 'large';

interface Preferences {
  theme: Theme;
  language: Language;
  fontSize: FontSize;
}

interface PreferencesStore extends Preferences {
  setTheme(theme: Theme): void;
  setLanguage(language: Language): void;
  setFontSize(fontSize: FontSize): void;
}

const KEYS = { theme: 'zarn.theme', language: 'zarn.language', fontSize: 'zarn.fontSize' } as const;
const FONT_SCALE_MAP: Record<FontSize, string> = { small: '0.92', default: '1', large: '1.12' };

function read<K extends keyof Preferences>(field: K, fallback: Preferences[K]): Preferences[K] {
  try {
    return (localStorage.getItem(KEYS[field]) as Preferences[K] | null) ?? fallback;
  } catch {
    return fallback;
  }
}

function applyToDocument({ theme, language, fontSize }: Preferences): void {
  const root = document.documentElement;
  root.dataset.theme = theme;
  root.dataset.language = language;
  root.dataset.fontSize = fontSize;
  root.style.setProperty('--root-font-scale', FONT_SCALE_MAP[fontSize] ?? '1');
  root.lang = language;
}

export const usePreferencesStore = create<PreferencesStore>()((set, get) => {
  const change = <K extends keyof Preferences>(field: K, value: Preferences[K]) => {
    set({ [field]: value } as Pick<PreferencesStore, K>);
    try {
      localStorage.setItem(KEYS[field], value);
    } catch {
      // Storage is unavailable, so the change lasts only until the window closes.
    }
    applyToDocument(get());
  };
  return {
    theme: read('theme', 'light'),
    language: read('language', 'zh-CN'),
    fontSize: read('fontSize', 'default'),
    setTheme: (theme) => change('theme', theme),
    setLanguage: (language) => change('language', language),
    setFontSize: (fontSize) => change('fontSize', fontSize),
  };
});

applyToDocument(usePreferencesStore.getState());
