/*
 * Renders the questions of a card and passes the user's choices to `onAnswer` as a list in which
 * each entry names its `question_id`. The card's `source` decides between an approval, where a tap
 * on a button answers at once, and a form that collects answers to several questions until it is
 * submitted. The component keeps no state: the inputs hold the choices, and `submit` reads them
 * from the form data.
 */
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';

const QUESTION_SOURCES = ['ask_user_interrupt', 'confirm_interrupt'];

interface CardFormProps {
  card: Fields;
  onAnswer: (answers: object[]) => void;
}

const labelsOf = ({ options }: Fields) => itemsOf(options).map(({ label }) => String(label));

/** An approval, which one tap answers, or a form of questions. */
export function CardForm({ card, onAnswer }: CardFormProps) {
  const questions = itemsOf(card.questions);
  // A card with an unknown or absent `source` is treated as an approval too, since
  // `String(undefined)` isn't in the list.
  if (!QUESTION_SOURCES.includes(String(card.source))) {
    // An approval shows and answers only its first question. The default keeps a card without
    // questions from throwing.
    const [question = {}] = questions;
    // Reports nest the tool. The phone channel doesn't.
    const args = fieldsOf(question.tool).tool_args ?? question.tool_args;
    return (
      <div role="group" aria-label="权限审批" className="card">
        <strong>{String(question.question)}</strong>
        {args !== undefined && <pre>{JSON.stringify(args, null, 2)}</pre>}
        <div className="choices">
          {labelsOf(question).map((label, index) => (
            <button
              key={label}
              className={index === 0 ? 'primary' : undefined}
              onClick={() => onAnswer([{ question_id: question.question_id, selected_options: [label] }])}
            >
              {label}
            </button>
          ))}
        </div>
      </div>
    );
  }

  // Fields are matched to questions by position: `options-1` and `text-1` belong to the second
  // question. `getAll` gives an empty list when nothing is ticked, so a skipped question is still
  // sent.
  const submit = (form: FormData) =>
    onAnswer(
      questions.map(({ question_id }, index) => ({
        question_id,
        selected_options: form.getAll(`options-${index}`),
        custom_text: textOf(form.get(`text-${index}`)),
      })),
    );
  return (
    <form aria-label="问题" className="card" action={submit}>
      {questions.map((question, index) => (
        <fieldset key={String(question.question_id)}>
          <legend>{String(question.question)}</legend>
          {labelsOf(question).map((label) => (
            <label key={label}>
              <input type={question.multi_select ? 'checkbox' : 'radio'} name={`options-${index}`} value={label} />
              {label}
            </label>
          ))}
          <input aria-label="其他回答" placeholder="其他回答" name={`text-${index}`} />
        </fieldset>
      ))}
      <button className="primary">提交</button>
    </form>
  );
}
