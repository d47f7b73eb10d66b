import { toDataURL } from 'qrcode';
import { useEffect, useState } from 'react';

interface QrCodeProps {
  content: string;
  label: string;
  failedText?: string;
  className?: string;
}

export function QrCode({ content, label, failedText = '二维码生成失败', className }: QrCodeProps) {
  const [made, setMade] = useState<{ content: string; image?: string }>();
  useEffect(() => {
    let isCurrent = true;
    void toDataURL(content, { width: 520, margin: 1, errorCorrectionLevel: 'M' })
      .catch(() => undefined)
      .then((image) => isCurrent && setMade({ content, image }));
    return () => void (isCurrent = false);
  }, [content]);

  const result = made?.content === content ? made : undefined;
  if (result?.image) return <img className={className} src={result.image} alt={label} draggable={false} />;
  return (
    <p className={className} role="status">
      {result ? failedText : '二维码生成中…'}
    </p>
  );
}
