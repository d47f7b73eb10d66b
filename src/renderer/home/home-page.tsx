import { ChatInput } from '../composer/chat-input.tsx';
import { MembershipEntry } from '../membership/membership-entry.tsx';
import styles from './home-page.module.css';

export function HomePage() {
  return (
    <div className={styles.page} data-testid="home-page">
      <MembershipEntry />
      <h1 className={styles.title}>今天要完成什么？</h1>
      <p className={styles.hint}>描述目标，助手会在你选择的文件夹里完成它</p>
      <ChatInput />
    </div>
  );
}
