import { zarn } from '../bridge/zarn.ts';
import { showToast } from './index.ts';

export function openInBrowser(href: string): void {
  zarn.app.openExternal(href).catch(() => showToast('无法打开链接，请重试'));
}
