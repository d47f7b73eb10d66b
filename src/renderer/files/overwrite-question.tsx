import { create } from 'zustand';
import { SerialQueue } from '#shared/lib/async';
import { userSwitch } from '../store/index.ts';
import { useSaveQuestion } from '../store/unsaved-tabs.ts';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { UnaskedDialog } from '../ui/unasked-dialog.tsx';

type OverwriteChoice = 'overwrite' | 'save-as';

interface Question {
  title: string;
  text: string;
  answer(choice?: OverwriteChoice): void;
}

const useQuestion = create<{ question?: Question }>(() => ({}));
const questions = new SerialQueue();
userSwitch.register({ reset: () => useQuestion.getState().question?.answer() });

/** Asks on any page what to do with a file in the cloud that is in the way. Resolves to undefined if the user cancels. */
export function askToOverwrite(title: string, text: string): Promise<OverwriteChoice | undefined> {
  const { signal } = userSwitch.user;
  return questions.run(async () => {
    if (signal.aborted) return undefined;
    const choice = await new Promise<OverwriteChoice | undefined>((answer) =>
      useQuestion.setState({ question: { title, text, answer } }),
    );
    useQuestion.setState({ question: undefined });
    return choice;
  });
}

/** Asks before a copy that was changed here replaces what was saved elsewhere since it was opened. `what` is what is known. */
export const askAboutOtherVersion = (name: string, what: string) =>
  askToOverwrite(
    '云空间里的文件已被修改',
    `你打开「${name}」之后，${what}。「覆盖」会丢掉那些修改，「另存为」会把你的版本存成另一个文件。`,
  );

export function OverwriteQuestion() {
  const question = useQuestion((state) => state.question);
  return <UnaskedDialog>{question && <Choice {...question} />}</UnaskedDialog>;
}

function Choice({ title, text, answer }: Question) {
  useSaveQuestion(answer);
  return (
    <MessageModal
      title={title}
      onClose={answer}
      buttons={
        <>
          <Button onClick={() => answer()}>取消</Button>
          <Button kind="danger" onClick={() => answer('overwrite')}>
            覆盖
          </Button>
          <Button kind="primary" autoFocus onClick={() => answer('save-as')}>
            另存为
          </Button>
        </>
      }
    >
      {text}
    </MessageModal>
  );
}
