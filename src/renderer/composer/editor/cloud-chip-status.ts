import type { CloudAttachment } from '../../store/cloud-attachments.ts';
import styles from './chip-widget.module.css';

const CHIP_RING_CIRCUMFERENCE = 2 * Math.PI * 4;
const RING = `<svg viewBox="0 0 10 10" width="11" height="11"><circle cx="5" cy="5" r="4"/><circle cx="5" cy="5" r="4" data-ring-fill stroke-dasharray="${CHIP_RING_CIRCUMFERENCE}"/></svg>`;
const TEXT = '<span data-cloud-text></span>';
const CONTENTS = {
  hidden: '',
  done: '✓',
  failed: '✕',
  spinner: `<i class="${styles.spinner}"></i>${TEXT}`,
  ring: RING + TEXT,
};

/** Shows the download of a drive file in its chip. The content is only replaced when the mode changes. */
export function updateFileChipCloudStatus(slot: HTMLElement, state: CloudAttachment | undefined): void {
  const { loaded = 0, total } = state?.progress ?? {};
  const mode = state
    ? ({ pending: total ? 'ring' : 'spinner', ready: 'done', failed: 'failed' } as const)[state.status]
    : 'hidden';
  if (slot.dataset.cloudMode !== mode) {
    slot.dataset.cloudMode = mode;
    slot.innerHTML = CONTENTS[mode];
  }
  const share = total ? Math.min(1, loaded / total) : 0;
  const percent = `${Math.floor(share * 100)}%`;
  slot.ariaLabel = slot.title = {
    hidden: '',
    done: '已下载',
    failed: state?.error ? `下载失败：${state.error}，可移除后重新添加` : '下载失败',
    spinner: '正在下载到本地',
    ring: `正在下载 ${percent}`,
  }[mode];
  if (mode !== 'ring') return;
  slot.querySelector('[data-cloud-text]')?.replaceChildren(percent);
  slot
    .querySelector('[data-ring-fill]')
    ?.setAttribute('stroke-dashoffset', (CHIP_RING_CIRCUMFERENCE * (1 - share)).toFixed(2));
}
