import { isNonBlank } from '../../chat-model/messages.ts';
import type { TurnWork } from '../../chat-model/turn-tools.ts';
import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import { ThinkingRow } from '../rows/thinking-row.tsx';
import { TodoListBlock } from '../rows/todo-list-block.tsx';
import { ToolRow } from '../rows/tool-row.tsx';
import styles from './task-turn.module.css';

interface TurnTimelineProps {
  work: TurnWork;
  isProcessOpen: boolean;
  /** Whether the last entry is still streaming. */
  isGrowing: boolean;
}

/** A turn's entries in order. When collapsed, shows only the agent's last text. */
export function TurnTimeline({ work: { timeline, tools, todos }, isProcessOpen, isGrowing }: TurnTimelineProps) {
  const lastText = timeline.findLastIndex((entry) => entry.kind === 'text' && isNonBlank(entry.text));
  return timeline.map((entry, index) => {
    const isLast = isGrowing && index === timeline.length - 1;
    // Keyed by position, because the entries' own keys change when the turn is reloaded from history.
    const key = `${entry.kind}-${index}`;
    switch (entry.kind) {
      case 'thinking':
        return isProcessOpen && <ThinkingRow key={key} text={entry.text.trim()} active={isLast} />;
      case 'tool': {
        const tool = isProcessOpen && tools.find(({ id }) => id === entry.toolId);
        return tool && <ToolRow key={key} tool={tool} />;
      }
      case 'text':
        return (
          (isProcessOpen || index === lastText) &&
          isNonBlank(entry.text) && (
            <div key={key} className={styles.answer} data-growing={isLast} data-testid="chat-answer">
              <MemoMarkdown text={entry.text.trim()} isGrowing={isLast} />
            </div>
          )
        );
      case 'todo':
        return isProcessOpen && <TodoListBlock key={key} todos={todos} />;
    }
  });
}
