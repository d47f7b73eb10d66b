/*
 * Shows a connector's remote image, or its built-in logo if there is none or it fails to load, or
 * else a letter tile.
 */
import { useState } from 'react';
import { getConnectorLogo } from '#shared/connectors/logos';
import styles from './connectors.module.css';

export function ConnectorIcon({ id, remoteIcon, size = 32 }: { id: string; remoteIcon?: string; size?: number }) {
  // Stores the address that failed instead of a flag, so that a changed remoteIcon is tried again.
  const [failedIcon, setFailedIcon] = useState<string>();
  const logo = getConnectorLogo(id);
  // The letter scales with the tile: size 48 gives a font size of 24.
  const tile = { className: styles.icon, style: { width: size, height: size, fontSize: size / 2 } };
  if (remoteIcon && remoteIcon !== failedIcon) {
    return (
      <img {...tile} src={remoteIcon} alt="" referrerPolicy="no-referrer" onError={() => setFailedIcon(remoteIcon)} />
    );
  }
  if (logo) return <img {...tile} src={logo.image} alt="" data-inset={!logo.fullBleed || undefined} />;
  return <span {...tile} data-letter={id === 'tmeet' ? '腾' : '?'} aria-hidden />;
}
