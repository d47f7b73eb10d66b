/*
 * Lays out the modal with the title, the QR code and notes on which device and account to scan
 * with. It keeps no state of its own: the shell and the close button both report through
 * `onClose`, and the owner has to unmount it.
 */
import { CloseButton } from '../ui/close-button.tsx';
import { ModalShell } from '../ui/modal-shell.tsx';
import { QrCode } from '../ui/qr-code.tsx';
import styles from './super-link-qr-dialog.module.css';

interface SuperLinkQrDialogProps {
  title: string;
  qrContent: string;
  onClose(): void;
}

export function SuperLinkQrDialog({ title, qrContent, onClose }: SuperLinkQrDialogProps) {
  return (
    <ModalShell raised width={360} label={title} onClose={onClose}>
      <h2 className={styles.title} title={title}>
        {title}
      </h2>
      <CloseButton onClose={onClose} />
      <div className={styles.body}>
        <QrCode
          className={styles.code}
          failedText="二维码生成失败，请稍后重试"
          content={qrContent}
          label={`${title}二维码`}
        />
        <p>请使用Quendra设备（手机/平板）扫码</p>
        <small>请确保PelvoAPP的账号与PelvoDevu的保持一致</small>
      </div>
    </ModalShell>
  );
}
