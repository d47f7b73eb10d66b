import { Suspense } from 'react';
import { create } from 'zustand';
import { userSwitch } from '../store/index.ts';
import { lazyPage } from '../ui/lazy-page.ts';

const [SuperLinkQrDialog] = lazyPage(async () => (await import('./super-link-qr-dialog.tsx')).SuperLinkQrDialog);

interface SuperLinkRequest {
  title: string;
  qrContent: string;
}

const useSuperLink = create<{ request?: SuperLinkRequest }>(() => ({}));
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
  return <Suspense>{request && <SuperLinkQrDialog {...request} onClose={close} />}</Suspense>;
}
