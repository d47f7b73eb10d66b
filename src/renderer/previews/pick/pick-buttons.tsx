/*
 * Renders the toggle buttons for picking an element, one for the dock and one for the editors.
 * Each wrapper takes `enabled` out of its props, falls back to its own constant, words the button
 * by `picking`, and hands the rest to one shared button.
 */
import { Crosshair } from 'lucide-react';
import styles from './pick.module.css';

/** Whether elements can be picked in the read-only previews. */
export const DOCK_ELEMENT_PICK_ENABLED: boolean = false;
/** Whether elements can be picked and commented on in the editors. */
export const EDITOR_ELEMENT_PICK_ENABLED: boolean = true;

interface PickButtonProps {
  picking: boolean;
  disabled?: boolean;
  enabled?: boolean;
  onClick(): void;
}

export function PickElementButton({ enabled = DOCK_ELEMENT_PICK_ENABLED, ...props }: PickButtonProps) {
  const [text, title] = props.picking ? ['取消选取', '取消选取（Esc）'] : ['选取元素', '选取元素到对话'];
  return enabled && <PickButton {...props} text={text} title={title} />;
}

/** @public */
export function EditorPickButton({ enabled = EDITOR_ELEMENT_PICK_ENABLED, ...props }: PickButtonProps) {
  const [text, title] = props.picking ? ['取消评论', '取消评论（Esc）'] : ['评论', '评论元素：点选后输入修改意见'];
  return enabled && <PickButton {...props} text={text} title={title} />;
}

/**
 * What remains in `props` is spread onto the native button, so a new prop in PickButtonProps
 * reaches the DOM unless it is taken out here.
 */
function PickButton({ picking, text, ...props }: Omit<PickButtonProps, 'enabled'> & { text: string; title: string }) {
  return (
    <button type="button" className={`${styles.button} ${picking ? styles.picking : ''}`} {...props}>
      <Crosshair />
      {text}
    </button>
  );
}
