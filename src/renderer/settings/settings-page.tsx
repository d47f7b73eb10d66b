import { Globe, Info, type LucideIcon, Monitor, Palette, Shield, Sparkles } from 'lucide-react';
import { type ComponentType, useState } from 'react';
import type { MessageKey } from '../preferences/dict.ts';
import { useT } from '../preferences/translate.ts';
import { CloseButton } from '../ui/close-button.tsx';
import { ModalShell } from '../ui/modal-shell.tsx';
import { UpdateBadge } from '../updates/update-badge.tsx';
import { AboutSettings } from './about-settings.tsx';
import { ModelSettings } from './model-settings.tsx';
import { useNavigationWidth } from './navigation-width.ts';
import { NetworkSettings } from './network-settings.tsx';
import { PreferenceSettings } from './preference-settings.tsx';
import { SandboxSecuritySettings } from './sandbox-settings.tsx';
import { SystemSettings } from './system-settings.tsx';
import styles from './settings-page.module.css';

interface Section {
  title: MessageKey;
  icon: LucideIcon;
  page: ComponentType;
  /** Shown next to the navigation entry when the page has something new. */
  badge?: ComponentType;
}

const PREFERENCES: Section = { title: 'settings.preferences', icon: Palette, page: PreferenceSettings };
const SECTIONS: Section[] = [
  PREFERENCES,
  { title: 'settings.computer', icon: Monitor, page: SystemSettings },
  { title: 'settings.models', icon: Sparkles, page: ModelSettings },
  { title: 'settings.network', icon: Globe, page: NetworkSettings },
  { title: 'settings.security', icon: Shield, page: SandboxSecuritySettings },
  { title: 'settings.about', icon: Info, page: AboutSettings, badge: UpdateBadge },
];

export function SettingsPage({ onClose }: { onClose(): void }) {
  const t = useT();
  const [section, setSection] = useState(PREFERENCES);
  const { width, startResize } = useNavigationWidth();
  return (
    <ModalShell width={1000} label={t('settings.title')} onClose={onClose}>
      <div className={styles.settings}>
        <nav className={styles.navigation} style={{ width }}>
          <h1 className={styles.heading}>{t('settings.title')}</h1>
          {SECTIONS.map((entry) => (
            <button
              key={entry.title}
              type="button"
              className={styles.entry}
              aria-current={entry === section ? 'page' : undefined}
              onClick={() => setSection(entry)}
            >
              <entry.icon />
              <span>{t(entry.title)}</span>
              {entry.badge && <entry.badge />}
            </button>
          ))}
        </nav>
        <div className={styles.divider} onPointerDown={startResize} />
        <section className={styles.page} aria-label={t(section.title)}>
          <h2 className={styles.title}>{t(section.title)}</h2>
          <section.page />
        </section>
        <CloseButton label={t('settings.close')} onClose={onClose} />
      </div>
    </ModalShell>
  );
}
