import { isolateHistory } from '@codemirror/commands';
import { type EditorView, WidgetType } from '@codemirror/view';
import { visibleText } from '#shared/lib/visible-text';
import { isCloudAttachmentPath } from '../../chat-model/cloud-attachment-path.ts';
import type { Chip, ComposerUploadState } from '../../chat-model/composer-draft.ts';
import { skillDisplayOf } from '../../market/market-snapshot.ts';
import { useAppStore } from '../../store/index.ts';
import { createFileName } from '../../ui/file-name.tsx';
import { categoryIconSvg } from '../category-icon.ts';
import { updateFileChipCloudStatus } from './cloud-chip-status.ts';
import styles from './chip-widget.module.css';

const STATUS_LABELS = { uploading: '正在上传', done: '已上传', failed: '上传失败' };

/** Stops watching a drive file's download, by the chip's element. */
const watches = new WeakMap<HTMLElement, () => void>();

export class ChipWidget extends WidgetType {
  readonly chip: Chip;
  readonly #upload: ComposerUploadState | undefined;

  constructor(chip: Chip, upload: ComposerUploadState | undefined) {
    super();
    this.chip = chip;
    this.#upload = upload;
  }

  override eq(other: ChipWidget): boolean {
    return other.chip === this.chip && other.#upload === this.#upload;
  }

  /** The editor must see a drag that begins on a chip, so that it can refuse it. */
  override ignoreEvent({ type }: Event): boolean {
    return type !== 'dragstart';
  }

  override destroy(root: HTMLElement): void {
    watches.get(root)?.();
  }

  override toDOM(view: EditorView): HTMLElement {
    const { chip } = this;
    const root = element('span', styles.chip, {
      [`data-${chip.kind}-chip`]: 'true',
      title: visibleText(tooltipOf(chip)),
    });
    const label = chip.kind === 'file' ? createFileName(chip.name) : nameLabel(chip);
    if (chip.kind === 'category') root.style.setProperty('--icon', categoryIconSvg(chip.name));
    const iconUrl = chip.kind === 'category' && chip.iconUrl;
    root.append(iconUrl ? element('img', styles.picture, { src: iconUrl, alt: '' }) : element('i', styles.icon), label);
    if (this.#upload) root.append(statusSlot(this.#upload));
    if (chip.kind === 'file' && isCloudAttachmentPath(chip.path)) {
      const slot = root.appendChild(element('span', styles.status, { role: 'img' }));
      const { watchCloudAttachment } = useAppStore.getState();
      watches.set(
        root,
        watchCloudAttachment(chip.path, (state) => updateFileChipCloudStatus(slot, state)),
      );
    }

    const action = chip.kind === 'category' ? '返回分类清单' : `移除 ${visibleText(chip.name)}`;
    const remove = element('button', styles.remove, { type: 'button', tabindex: '-1', title: action });
    remove.ariaLabel = action;
    // Keeps the focus and the caret in the editor.
    remove.addEventListener('mousedown', (event) => event.preventDefault());
    remove.addEventListener('click', (event) => {
      event.stopPropagation();
      const from = view.posAtDOM(root);
      view.dispatch({ changes: { from, to: from + 1 }, userEvent: 'delete', annotations: isolateHistory.of('full') });
      view.focus();
    });
    root.append(remove);
    return root;
  }
}

export function labelOf({ kind, name }: Chip): string {
  return kind === 'skill' ? skillDisplayOf(name) : name;
}

function tooltipOf(chip: Chip): string {
  if (chip.kind === 'file') return isCloudAttachmentPath(chip.path) ? `云空间：${chip.name}` : chip.path;
  return chip.kind === 'skill' ? `Skill：${chip.name}` : `当前分类：${chip.name}（点击 × 返回分类清单）`;
}

function nameLabel(chip: Chip): HTMLElement {
  const label = element('span', styles.label, { [`data-${chip.kind}-name`]: chip.name });
  label.textContent = visibleText(labelOf(chip));
  return label;
}

function statusSlot(upload: ComposerUploadState): HTMLElement {
  const label = STATUS_LABELS[upload.status];
  const slot = element('span', styles.status, {
    'data-file-chip-status': upload.status,
    role: 'img',
    'aria-label': label,
    title: upload.status === 'failed' ? upload.error : label,
  });
  slot.textContent = { uploading: '', done: '✓', failed: '✕' }[upload.status];
  return slot;
}

function element(tag: string, className = '', attributes: Record<string, string> = {}): HTMLElement {
  const created = document.createElement(tag);
  created.className = className;
  for (const [name, value] of Object.entries(attributes)) created.setAttribute(name, value);
  return created;
}
