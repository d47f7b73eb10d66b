/*
 * Shows one topic with its turns, a prompt box and the controls to rename, delete or stop. It
 * reads everything from the link's state and changes nothing there directly: actions go out as
 * requests or prompts, and the view follows when the pushed update arrives. The topic may not
 * exist yet, in which case `place` is all that is known until the first prompt creates its row.
 */
import { useEffect, useState } from 'react';
import { isCloudMainTopicConvId } from '#shared/mirror/ids';
import { DELETE_TOPIC_EVENT, TOPIC_READ_EVENT, UPDATE_TOPIC_TITLE_EVENT } from '#shared/mirror/protocol';
import { type TopicRow, isFinished } from '../../topics/topic.ts';
import type { PhoneLink, PhoneState } from './phone-link.ts';
import { TurnView } from './turn-view.tsx';

/** Identifies a topic, also one that its first prompt has yet to create. */
export type TopicPlace = Pick<TopicRow, 'conv_id' | 'sandboxtype'>;

interface TopicViewProps {
  link: PhoneLink;
  state: PhoneState;
  place: TopicPlace;
  onClose: () => void;
}

export function TopicView({ link, state, place, onClose }: TopicViewProps) {
  const { conv_id } = place;
  const { isOnline } = state;
  const topic = state.topics.find((row) => row.conv_id === conv_id);
  const turns = state.turns[conv_id] ?? [];
  // Only the latest turn can be stopped. Slicing an empty list gives an empty list, so a new topic
  // has no running turn.
  const running = turns.slice(-1).find((turn) => !isFinished(turn));
  // With `last_seq` 7 and `read_seq` 5 this is 7, and it becomes undefined once the topic is
  // marked as read. A new turn changes the number, which sends the request again.
  const unreadSeq = topic && topic.last_seq > topic.read_seq ? topic.last_seq : undefined;
  const [draft, setDraft] = useState('');
  const [newTitle, setNewTitle] = useState<string>();
  const [hasFailed, setHasFailed] = useState(false);
  const [hasExisted, setHasExisted] = useState(false);
  // Setting state during render makes React render again at once; the condition stops it from
  // looping.
  if (topic && !hasExisted) setHasExisted(true);
  // A missing row alone doesn't mean deletion, since a topic that awaits its first prompt has none
  // either. Without `hasExisted`, a new topic would close immediately.
  const isDeleted = hasExisted && !topic;

  useEffect(() => {
    // Depending on `isOnline` loads the turns again after a reconnect, which brings in updates
    // missed in between.
    if (isOnline) link.loadTurns(conv_id).catch(console.error);
  }, [link, conv_id, isOnline]);
  useEffect(() => {
    if (unreadSeq) link.request(TOPIC_READ_EVENT, { conv_id, seq: unreadSeq }).catch(console.error);
  }, [link, conv_id, unreadSeq]);
  useEffect(() => {
    // Runs in an effect because closing sets the parent's state, which isn't allowed while this
    // component renders.
    if (isDeleted) onClose();
  }, [isDeleted, onClose]);

  // Only failure is handled here. Success shows through the topic's pushed update, which also
  // closes the view after a deletion.
  const change = (event: string, data: object = {}) => {
    setHasFailed(false);
    link.request(event, { conv_id, ...data }).catch(() => setHasFailed(true));
  };

  return (
    <>
      {newTitle === undefined ? (
        <header>
          <button aria-label="返回" className="plain back" onClick={onClose}>
            ‹
          </button>
          <h1 className="title grow">{topic?.title ?? '新话题'}</h1>
          {topic && !isCloudMainTopicConvId(conv_id) && (
            <>
              <button className="plain" onClick={() => setNewTitle(topic.title)}>
                重命名
              </button>
              <button className="plain danger" onClick={() => change(DELETE_TOPIC_EVENT)}>
                删除
              </button>
            </>
          )}
        </header>
      ) : (
        <header>
          <h1>重命名</h1>
          <form
            className="row grow"
            onSubmit={(event) => {
              event.preventDefault();
              // A blank name sends nothing and just closes the editor.
              if (newTitle.trim()) change(UPDATE_TOPIC_TITLE_EVENT, { title: newTitle });
              setNewTitle(undefined);
            }}
          >
            <input
              aria-label="话题名称"
              autoFocus
              value={newTitle}
              onChange={(event) => setNewTitle(event.target.value)}
            />
            <button className="primary">保存</button>
          </form>
        </header>
      )}
      {hasFailed && <p role="alert">操作没有成功，请稍后再试</p>}
      <main className="thread">
        <div role="log" aria-label="消息">
          {turns.map((turn) => (
            <TurnView key={turn.sync_interaction_id} link={link} convId={conv_id} turn={turn} />
          ))}
        </div>
      </main>
      <footer>
        <form
          className="row"
          onSubmit={(event) => {
            event.preventDefault();
            // A closed socket drops what it is given, so the draft stays in the box until the link
            // is back.
            if (!draft.trim() || !isOnline) return;
            // The row is preferred because it also carries the workspace and permission mode;
            // `place` has only the ID and `sandboxtype`.
            link.prompt(topic ?? place, draft.trim());
            setDraft('');
          }}
        >
          <input
            aria-label="输入消息"
            placeholder="交代一件事"
            value={draft}
            onChange={(event) => setDraft(event.target.value)}
          />
          {running && (
            <button type="button" onClick={() => link.stop(conv_id, running)}>
              停止
            </button>
          )}
          <button className="primary" disabled={!draft.trim() || !isOnline}>
            发送
          </button>
        </form>
      </footer>
    </>
  );
}
