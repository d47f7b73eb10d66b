import { openInBrowser } from '../../store/open-in-browser.ts';
import { CloseButton } from '../../ui/close-button.tsx';
import { MessageModal } from '../../ui/message-modal.tsx';
import { QrCode } from '../../ui/qr-code.tsx';
import styles from './dialogs.module.css';

export const CLOUD_DRIVE_UPGRADE_URL = 'https://drive.pelvodevu.example/upgrade';

interface CloudDriveQrDialogProps {
  title: string;
  deeplink: string;
  hint: string;
  note?: string;
  linkPrefix?: string;
  fallbackUrl?: string;
  linkOwnLine?: boolean;
  onClose(): void;
}

/** Offers more space. */
export function CloudDriveQrDialog(props: CloudDriveQrDialogProps) {
  const { title, deeplink, hint, note, linkPrefix = '非Quendra设备请点击下方链接购买', linkOwnLine, onClose } = props;
  const url = props.fallbackUrl?.trim() || CLOUD_DRIVE_UPGRADE_URL;
  return (
    <MessageModal title={title} onClose={onClose}>
      <CloseButton onClose={onClose} />
      <div className={styles.scan}>
        <QrCode className={styles.code} content={deeplink} label={`${title}二维码`} />
        <p>{hint}</p>
        {note && <small>{note}</small>}
        <small>
          {linkPrefix}
          {linkOwnLine ? <br /> : ' '}
          <button type="button" className={styles.link} onClick={() => openInBrowser(url)}>
            {url}
          </button>
        </small>
      </div>
    </MessageModal>
  );
}
