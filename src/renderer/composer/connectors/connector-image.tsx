import { Plug } from 'lucide-react';
import { useState } from 'react';
import { getConnectorLogo } from '#shared/connectors/logos';

export function ConnectorImage({ id, remoteIcon, size }: { id: string; remoteIcon?: string; size: number }) {
  const [failedIcon, setFailedIcon] = useState<string>();
  const src = (remoteIcon === failedIcon ? undefined : remoteIcon) ?? getConnectorLogo(id)?.image;
  const style = { flex: 'none', width: size, height: size };
  if (!src) return <Plug style={style} aria-hidden />;
  return <img style={style} src={src} alt="" referrerPolicy="no-referrer" onError={() => setFailedIcon(remoteIcon)} />;
}
