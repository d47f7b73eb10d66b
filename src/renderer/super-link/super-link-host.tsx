/*
 * Shows one QR dialog at a time. The request lives in a small store outside React, so any code can
 * set it, and the host renders the dialog while it is there.
 */
import { create } from 'zustand';
import { userSwitch } from '../store/index.ts';
import { lazyComponent } from '../ui/lazy-component.ts';

const SuperLinkQrDialog = lazyComponent(async () => (await import('./super-link-qr-dialog.tsx')).SuperLinkQrDialog);

interface SuperLinkRequest {
  title: string;
  qrContent: string;
}

const useSuperLink = create<{ request?: SuperLinkRequest }>(() => ({}));
// Closes the dialog on a user switch.
userSwitch.register({ reset: close });

/** Shows the QR code of a link that only a phone can open. */
export function requestSuperLinkCard(request: SuperLinkRequest): void {
  useSuperLink.setState({ request });
}

function close(): void {
  useSuperLink.setState({ request: undefined });
}

export function SuperLinkHost() {
  const request = useSuperLink((state) => state.request);
  return request && <SuperLinkQrDialog {...request} onClose={close} />;
}
