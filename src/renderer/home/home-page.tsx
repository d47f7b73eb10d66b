/*
 * Lays out the start page for a new task: the mode's picture and title, a hint about where the
 * task runs, the quick actions and the composer. Mode and environment come from the app store, so
 * a mode switch in the rail changes the title and icon here without any props between them.
 */
import { ChatInput } from '../composer/chat-input.tsx';
import { MembershipEntry } from '../membership/membership-entry.tsx';
import { newTaskEnvironment } from '../store/environment.ts';
import { useAppStore } from '../store/index.ts';
import { lazyComponent } from '../ui/lazy-component.ts';
import { MODES } from './modes.ts';
import styles from './home-page.module.css';

/**
 * Imported on demand, so this module doesn't statically pull in the rail and its built-in actions.
 */
const QuickActionRail = lazyComponent(async () => (await import('./quick-action-rail.tsx')).QuickActionRail);

export function HomePage() {
  const { title, icon: Icon } = MODES[useAppStore((state) => state.devuMode)];
  // The selector returns the finished phrase, so this subscription causes a render just when the
  // wording changes.
  const place = useAppStore((state) => (newTaskEnvironment(state) === '云端' ? '云端' : '你选择的文件夹里'));
  return (
    <div className={styles.page} data-testid="home-page">
      <MembershipEntry />
      <div className={styles.above}>
        <svg className={styles.picture} viewBox="0 0 237 237" aria-hidden>
          <rect x="62" y="150" width="60" height="60" rx="16" />
          <rect x="115" y="150" width="60" height="60" rx="16" />
          <rect x="80" y="138" width="78" height="78" rx="20" />
          <g transform="translate(100 158) scale(2.4)">
            <Icon size={16} />
          </g>
        </svg>
      </div>
      <div className={styles.middle}>
        <h1 className={styles.title}>{title}</h1>
        <p className={styles.hint}>描述目标，助手会在{place}完成它</p>
        <div className={styles.rail}>
          <QuickActionRail />
        </div>
        <ChatInput />
      </div>
    </div>
  );
}
