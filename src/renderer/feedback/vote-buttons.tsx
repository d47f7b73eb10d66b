import { ThumbsDown, ThumbsUp } from 'lucide-react';
import { useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { assistantMessageIdForRunId } from '../chat-model/message-ids.ts';
import { showToast, userSwitch } from '../store/index.ts';
import {
  ANSWER_FEEDBACK_STORAGE_KEY,
  type AnswerVote,
  clearAnswerFeedback,
  readAnswerFeedback,
  writeAnswerFeedback,
} from './answer-feedback.ts';
import { FeedbackModal } from './feedback-modal.tsx';
import styles from './vote-buttons.module.css';

userSwitch.register({ storageKeys: [ANSWER_FEEDBACK_STORAGE_KEY] });

interface VoteButtonsProps {
  /** The key under which the vote is stored. */
  answerKey: string;
  conversationId: string;
  runId: string;
  question: string;
  answer: string;
}

/** Like and dislike buttons for an answer. Disliking also opens the feedback dialog. */
export function VoteButtons({ answerKey, conversationId, runId, question, answer }: VoteButtonsProps) {
  const [vote, setVote] = useState(() => readAnswerFeedback(localStorage, answerKey));
  const [isReporting, setReporting] = useState(false);
  const [isModalOpen, setModalOpen] = useState(false);

  function show(next: AnswerVote | undefined) {
    setVote(next);
    if (next) writeAnswerFeedback(localStorage, answerKey, next);
    else clearAnswerFeedback(localStorage, answerKey);
  }

  async function give(next: AnswerVote) {
    if (next === 'DISLIKE') setModalOpen(true);
    if (next === vote) return;
    show(next);
    setReporting(true);
    try {
      await zarn.feedback.like({
        sessionId: conversationId,
        messageId: assistantMessageIdForRunId(runId),
        interactionId: runId,
        likeOrDislike: next,
        query: question,
        answer,
      });
    } catch (failure) {
      show(vote);
      showToast(friendlyIpcErrorMessage(failure, '评价失败，请稍后重试'), 3000);
    } finally {
      setReporting(false);
    }
  }

  const button = (value: AnswerVote, label: string, Icon: typeof ThumbsUp) => (
    <button
      type="button"
      className={styles.button}
      title={label}
      aria-label={label}
      aria-pressed={vote === value}
      aria-disabled={isReporting}
      onClick={() => !isReporting && void give(value)}
    >
      <Icon />
    </button>
  );

  return (
    <span className={styles.votes}>
      {button('LIKE', '有帮助', ThumbsUp)}
      {button('DISLIKE', '没有帮助', ThumbsDown)}
      {isModalOpen && (
        <FeedbackModal
          context={{ sessionId: conversationId, interactionId: runId }}
          onClose={() => setModalOpen(false)}
        />
      )}
    </span>
  );
}
