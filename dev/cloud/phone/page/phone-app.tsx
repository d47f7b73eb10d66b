/*
 * Draws the phone's home page from the state of `PhoneLink`: the connection, the account picker
 * and either the topics or the scheduled tasks. Opening or starting a topic only sets `place`,
 * which swaps the whole page for `TopicView` until that closes. All shared data stays in the link;
 * only the chosen tab and place live here.
 */
import { useState, useSyncExternalStore } from 'react';
import { ACCOUNTS } from '../../accounts.ts';
import type { TopicRow } from '../../topics/topic.ts';
import type { PhoneLink, PhoneState } from './phone-link.ts';
import { TaskList } from './task-list.tsx';
import { type TopicPlace, TopicView } from './topic-view.tsx';

const TABS = ['话题', '定时任务'] as const;

/**
 * The order matters: the link empties its computer list when it disconnects, so being offline has
 * to be tested before a missing computer.
 */
function describeConnection({ isOnline, computers: [computer] }: PhoneState): string {
  if (!isOnline) return '未连接到云端';
  if (!computer) return '电脑不在线';
  return computer.allowMobileConnect ? `${computer.name} 在线` : `${computer.name} 不允许手机连接`;
}

/**
 * Assigning `location.search` reloads the page, which then connects as the new account. Starting
 * from the current query keeps its other parameters, such as `key`.
 */
function switchAccount(uid: string): void {
  const query = new URLSearchParams(location.search);
  query.set('uid', uid);
  location.search = String(query);
}

export function PhoneApp({ link }: { link: PhoneLink }) {
  // Both members are arrow functions, so they work when passed without their object. React notices
  // a change because the link replaces the state object instead of editing it.
  const state = useSyncExternalStore(link.subscribe, link.getState);
  const [tab, setTab] = useState<(typeof TABS)[number]>('话题');
  const [place, setPlace] = useState<TopicPlace>();
  // The page works with the first computer only. While none is online this is undefined, which
  // disables the button for a computer topic.
  const [computer] = state.computers;
  // The desktop app recognizes a topic that the phone opened by its all-digit ID.
  const startTopic = (sandboxtype: string) => setPlace({ conv_id: String(Date.now()), sandboxtype });

  // Placed after the hooks, which must run in every render. `tab` keeps its value meanwhile, so
  // closing the topic returns to the same tab.
  if (place) return <TopicView link={link} state={state} place={place} onClose={() => setPlace(undefined)} />;
  return (
    <>
      <header>
        <div className="grow">
          <h1>Pelvo</h1>
          <p role="status" className="hint">
            {describeConnection(state)}
          </p>
        </div>
        <select aria-label="账号" value={link.uid} onChange={(event) => switchAccount(event.target.value)}>
          {ACCOUNTS.map(({ uid, nickname }) => (
            <option key={uid} value={uid}>
              {nickname}
            </option>
          ))}
        </select>
      </header>
      <main>
        {tab === '定时任务' ? (
          <TaskList link={link} deviceId={computer?.deviceId} />
        ) : (
          <>
            <div className="row">
              <button className="primary grow" disabled={!computer} onClick={() => startTopic(computer!.deviceId)}>
                新建电脑话题
              </button>
              <button className="grow" disabled={!state.isOnline} onClick={() => startTopic('cloud')}>
                新建云端话题
              </button>
            </div>
            <TopicList topics={state.topics} onOpen={setPlace} />
          </>
        )}
      </main>
      <nav>
        {TABS.map((name) => (
          <button key={name} aria-current={name === tab && 'page'} onClick={() => setTab(name)}>
            {name}
          </button>
        ))}
      </nav>
    </>
  );
}

function TopicList({ topics, onOpen }: { topics: TopicRow[]; onOpen: (topic: TopicRow) => void }) {
  if (topics.length === 0) return <p className="empty">还没有话题</p>;
  // `toSorted` copies the list, which belongs to the link's shared state and must not be reordered
  // in place. A topic with `last_seq` 7 and `read_seq` 5 gets the unread dot; with 7 and 7 it
  // doesn't.
  return (
    <ul aria-label="话题" className="list">
      {topics
        .toSorted((a, b) => b.last_message_at - a.last_message_at)
        .map((topic) => (
          <li key={topic.conv_id}>
            <button className="title grow" onClick={() => onOpen(topic)}>
              {topic.title}
            </button>
            {topic.last_seq > topic.read_seq && <span role="img" aria-label="未读" className="dot" />}
            <span className="hint">{topic.sandboxtype === 'cloud' ? '云端' : '电脑'}</span>
          </li>
        ))}
    </ul>
  );
}
