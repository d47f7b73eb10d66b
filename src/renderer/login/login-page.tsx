import { useEffect, useState } from 'react';
import type { AccessZone } from '#shared/account';
import { zarn } from '../bridge/zarn.ts';
import { Button } from '../ui/button.tsx';
import { Choice } from '../ui/choice.tsx';
import { useAction } from '../ui/use-action.ts';
import { PRIVACY_POLICY_URL, SERVICE_TERMS_URL } from './agreements.ts';
import { Mascot } from './mascot.tsx';
import { signIn } from './sign-in.ts';
import styles from './login-page.module.css';

const ZONES: { value: AccessZone; label: string }[] = [
  { value: 'prod', label: '现网' },
  { value: 'green', label: '测试区（绿）' },
  { value: 'blue', label: '测试区（蓝）' },
];

export function LoginPage() {
  const [zone, setZone] = useState<AccessZone>();
  const [hasConsented, setConsented] = useState(false);
  const [reauthReason, setReauthReason] = useState<string | null>(null);
  const { busy, error, run } = useAction();

  useEffect(() => {
    zarn.auth.consumeReauthReason().then(setReauthReason, () => undefined);
  }, []);

  const logIn = () =>
    run(async () => {
      if (!zone) throw new Error('请先选择接入区域');
      if (!hasConsented) throw new Error('请先阅读并同意《服务协议》和《隐私政策》');
      const saved = await zarn.app.setAccessZone(zone);
      if (!saved.ok) throw new Error(saved.error || '接入区域保存失败');
      await signIn();
    }, '登录失败，请重试');

  const notice = error || (!busy && reauthReason);
  return (
    <main className={styles.page}>
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          void logIn();
        }}
      >
        <Mascot />
        <h1 className={styles.title}>PelvoDevu</h1>
        <p className={styles.subtitle}>在你的电脑上替你把事情做完的助手</p>
        <Choice label="接入区域" options={ZONES} value={zone} disabled={busy} onChange={setZone} />
        <label className={styles.consent}>
          <input
            type="checkbox"
            checked={hasConsented}
            disabled={busy}
            onChange={(event) => setConsented(event.target.checked)}
          />
          <span>
            我已阅读并同意<a href={SERVICE_TERMS_URL}>《服务协议》</a>和<a href={PRIVACY_POLICY_URL}>《隐私政策》</a>
          </span>
        </label>
        <Button kind="primary" type="submit" className={styles.submit} disabled={busy}>
          {busy ? '正在登录…' : '登录 Quendra 账号'}
        </Button>
        <div className={styles.below}>
          {busy && (
            <button type="button" className={styles.cancel} onClick={() => void zarn.auth.cancelLogin()}>
              取消登录
            </button>
          )}
          {notice && <p role="alert">{notice}</p>}
        </div>
      </form>
    </main>
  );
}
