import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';
import { lazyComponent } from '../ui/lazy-component.ts';
import { UnaskedDialog } from '../ui/unasked-dialog.tsx';

const AuthDialog = lazyComponent(async () => (await import('./dialogs/auth-dialog.tsx')).CloudDriveAuthDialog);

const cancel = () => void zarn.cloudFiles.cancelAuthorize().catch(() => undefined);
const retry = () => void zarn.cloudFiles.authorize().catch(() => undefined);

/** Shows the drive's authorization on any page, since a skill can start it too. */
export function CloudDriveAuthHost() {
  const state = useBridgeValue(zarn.cloudFiles.getAuthorizeState, zarn.cloudFiles.onAuthorizeState);
  const isOpen = state?.phase === 'pending' || state?.phase === 'error';
  return <UnaskedDialog>{isOpen && <AuthDialog state={state} onCancel={cancel} onRetry={retry} />}</UnaskedDialog>;
}
