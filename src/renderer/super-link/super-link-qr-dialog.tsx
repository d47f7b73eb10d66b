import { toDataURL } from 'qrcode';
import { useEffect, useState } from 'react';
import { CloseButton } from '../ui/close-button.tsx';
import { ModalShell } from '../ui/modal-shell.tsx';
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
        <QrCode key={qrContent} content={qrContent} label={`${title}二维码`} />
        <p>请使用Quendra设备（手机/平板）扫码</p>
        <small>请确保PelvoAPP的账号与PelvoDevu的保持一致</small>
      </div>
    </ModalShell>
  );
}

function QrCode({ content, label }: { content: string; label: string }) {
  const [image, setImage] = useState<string>();
  const [hasFailed, setFailed] = useState(false);

  useEffect(() => {
    toDataURL(content, { width: 520, margin: 1, errorCorrectionLevel: 'M' }).then(setImage, () => setFailed(true));
  }, [content]);

  if (image) return <img className={styles.code} src={image} alt={label} draggable={false} />;
  return (
    <p className={styles.code} role="status">
      {hasFailed ? '二维码生成失败，请稍后重试' : '二维码生成中…'}
    </p>
  );
}
