import { Plug } from 'lucide-react';
import { useState } from 'react';
import { getConnectorLogo } from '#shared/connectors/logos';

const STYLE = { flex: 'none', width: 16, height: 16 };

export function ConnectorImage({ id, remoteIcon }: { id: string; remoteIcon?: string }) {
  const [failedIcon, setFailedIcon] = useState<string>();
  const src = (remoteIcon === failedIcon ? undefined : remoteIcon) ?? getConnectorLogo(id)?.image;
  if (!src) return <Plug style={STYLE} aria-hidden />;
  return <img style={STYLE} src={src} alt="" referrerPolicy="no-referrer" onError={() => setFailedIcon(remoteIcon)} />;
}
