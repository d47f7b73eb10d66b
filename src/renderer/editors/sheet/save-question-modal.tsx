/*
 * Asks for consent before a save that loses content. The kind of question decides the wording, and
 * only the confirm button answers true; closing the dialog counts as a refusal.
 */
import { useSaveQuestion } from '../../store/unsaved-tabs.ts';
import { ConfirmModal } from '../../ui/confirm-modal.tsx';
import type { SaveQuestion } from './workbook-saver.ts';

interface Props {
  question: SaveQuestion;
  onAnswer(agrees: boolean): void;
}

function describe(question: SaveQuestion): [title: string, text: string, confirm: string] {
  if (question.kind === 'without-drawings') {
    return ['无法保留图表和图片', '继续保存后，文件中将不再有图表、图片和形状。', '不带图表保存'];
  }
  // With losses A and B the sentence lists "A、B" ahead of the document properties; with none it
  // names the properties alone.
  const losses = question.losses.length > 0 ? `这个文件会丢失：${question.losses.join('、')}，以及` : '这个文件会丢失';
  const text = `插入、删除或移动了行列，或改动了工作表、名称或整行整列的样式，保存时需要重新生成整个文件。${losses}文档属性等编辑器不显示的设置。图表和图片会保留。保存前的版本会留作 .bak 文件。`;
  return ['保存会丢失部分内容', text, '仍然保存'];
}

export function SaveQuestionModal({ question, onAnswer }: Props) {
  const [title, text, confirm] = describe(question);
  useSaveQuestion(() => onAnswer(false));
  return (
    <ConfirmModal
      danger
      title={title}
      desc={text}
      confirmText={confirm}
      onConfirm={() => onAnswer(true)}
      onClose={() => onAnswer(false)}
    />
  );
}
