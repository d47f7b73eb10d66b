import type { CloudDriveAuthState } from '#shared/drive/files';
import { Button } from '../../ui/button.tsx';
import { MessageModal } from '../../ui/message-modal.tsx';
import { QrCode } from '../../ui/qr-code.tsx';
import { formatRemaining } from '../formats.ts';
import { useNow } from '../use-now.ts';
import styles from './dialogs.module.css';

interface CloudDriveAuthDialogProps {
  state: CloudDriveAuthState;
  onCancel(): void;
  onRetry(): void;
}

export function CloudDriveAuthDialog({ state, onCancel, onRetry }: CloudDriveAuthDialogProps) {
  const { phase, message = '', qrPayload = '', userCode, scanned, expiresAt = 0 } = state;
  const now = useNow();
  const isUnreachable = /^(?:申请设备码|轮询授权结果)失败：/.test(message);
  const buttons = (
    <>
      <Button onClick={onCancel}>取消</Button>
      {phase === 'error' && (
        <Button kind="primary" onClick={onRetry}>
          重新扫码
        </Button>
      )}
    </>
  );
  return (
    <MessageModal title="云空间授权" buttons={buttons} onClose={onCancel}>
      {phase === 'error' ? (
        <p role="alert" title={message}>
          {isUnreachable ? '无法连接授权服务，请检查网络后重试' : message}
        </p>
      ) : (
        <div className={styles.scan}>
          <QrCode className={styles.code} content={qrPayload} label="云空间授权二维码" />
          <p role="status">{scanned ? '已扫码，请在手机上确认' : '请用手机扫码，授权这台电脑使用你的云空间'}</p>
          <small>
            授权码 {userCode} · {formatRemaining(expiresAt - now)} 后失效
          </small>
        </div>
      )}
    </MessageModal>
  );
}
