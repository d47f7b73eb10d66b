/*
 * Shows one question and its answer: reasoning, Markdown text, files, open cards and a line about
 * progress. Everything is derived from the turn's directives on each render, so a streaming answer
 * grows as the link swaps in newer copies of the turn. Card answers go straight back through the
 * link.
 */
import MarkdownIt from 'markdown-it';
import { memo } from 'react';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { FILE_INFO_HEADER, INTERACTION_STATUS, STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { type Interaction, answerText, isFinished, openCards, payloadsOf } from '../../topics/topic.ts';
import { CardForm } from './card-form.tsx';
import type { PhoneLink } from './phone-link.ts';

// Raw HTML is escaped by default. Images are off so that an answer can't make the page fetch anything.
const markdown = new MarkdownIt({ breaks: true }).disable('image');

/**
 * Stopped and failed turns are tested first so that they keep their own labels instead of showing
 * as completed. The step matters only while the turn is running.
 */
function describeState(turn: Interaction, step: string | undefined): string {
  if (turn.status === INTERACTION_STATUS.aborted) return '已停止';
  if (turn.status === INTERACTION_STATUS.failed) return '未完成';
  return isFinished(turn) ? '已完成' : (step ?? '正在处理');
}

/**
 * `memo` works because the link keeps the objects of unchanged turns. When one answer streams,
 * only its own turn renders its Markdown again.
 */
export const TurnView = memo(({ link, convId, turn }: { link: PhoneLink; convId: string; turn: Interaction }) => {
  const { directives } = turn.response;
  // The first streaming payload supplies the reasoning and the step. The default covers a turn
  // that has none yet.
  const [slice = {}] = payloadsOf(directives, STREAMING_TEXT_HEADER);
  const reasoning = textOf(slice.reasoningText);
  const files = payloadsOf(directives, FILE_INFO_HEADER).map(({ fileResultInfo }) => fieldsOf(fileResultInfo));
  return (
    <>
      <article aria-label="提问" className="question">
        {turn.query.content}
      </article>
      <article aria-label="回答" aria-busy={!isFinished(turn)} className="answer">
        {reasoning && (
          <details>
            <summary>思考过程</summary>
            {reasoning}
          </details>
        )}
        <div dangerouslySetInnerHTML={{ __html: markdown.render(answerText(turn)) }} />
        {files.map(({ fileName, path }) => (
          // The browser doesn't trust the development CA, and the cloud's port also speaks plain HTTP.
          <a key={String(path)} className="file" href={String(path).replace(`https://${location.host}`, '')} download>
            {String(fileName)}
          </a>
        ))}
        {openCards(turn).map((card) => (
          <CardForm
            key={String(card.ask_user_id)}
            card={card}
            onAnswer={(answers) => link.answer(convId, card, answers)}
          />
        ))}
        <p className="hint">{describeState(turn, textOf(slice.stepInfo))}</p>
      </article>
    </>
  );
});
