import { type FontSize, type Language, type Theme, usePreferencesStore } from '../preferences/preferences.ts';
import { useT } from '../preferences/translate.ts';
import { Choice } from '../ui/choice.tsx';
import { SettingRow } from './setting-row.tsx';

const THEMES = ['light', 'dark'] as const satisfies Theme[];
const FONT_SIZES = ['small', 'default', 'large'] as const satisfies FontSize[];
const LANGUAGES: { value: Language; label: string }[] = [
  { value: 'zh-CN', label: '中文' },
  { value: 'en-US', label: 'English' },
];

export function PreferenceSettings() {
  const { theme, fontSize, language, setTheme, setFontSize, setLanguage } = usePreferencesStore();
  const t = useT();
  return (
    <>
      <SettingRow label={t('preferences.theme')}>
        <Choice
          label={t('preferences.theme')}
          options={THEMES.map((value) => ({ value, label: t(`preferences.theme.${value}`) }))}
          value={theme}
          onChange={setTheme}
        />
      </SettingRow>
      <SettingRow label={t('preferences.fontSize')}>
        <Choice
          label={t('preferences.fontSize')}
          options={FONT_SIZES.map((value) => ({ value, label: t(`preferences.fontSize.${value}`) }))}
          value={fontSize}
          onChange={setFontSize}
        />
      </SettingRow>
      <SettingRow label={t('preferences.language')} hint={t('preferences.language.hint')}>
        <Choice label={t('preferences.language')} options={LANGUAGES} value={language} onChange={setLanguage} />
      </SettingRow>
    </>
  );
}
