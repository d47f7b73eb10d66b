/*
 * Shows the sign-in form and runs the sign-in: it checks the zone and the consent, saves the zone
 * and then calls `signIn`. `useAction` supplies the busy state, which locks the inputs and offers
 * a cancel button, and the error text. One line below the button shows whichever message matters
 * most. The network settings stay reachable throughout, even during a sign-in.
 */
import { useEffect, useState } from 'react';
import type { AccessZone } from '#shared/account/account';
import { PRIVACY_POLICY_URL, SERVICE_TERMS_URL } from '#shared/account/agreements';
import { BUILD_FLAVOR } from '#shared/lib/build-flavor';
import { zarn } from '../bridge/zarn.ts';
import { Button } from '../ui/button.tsx';
import { Choice } from '../ui/choice.tsx';
import { lazyComponent } from '../ui/lazy-component.ts';
import { useAction } from '../ui/use-action.ts';
import { Mascot } from './mascot.tsx';
import { signIn } from './sign-in.ts';
import styles from './login-page.module.css';

/**
 * Imported on demand, since the dialog is mounted only once the user opens it.
 */
const NetworkDialog = lazyComponent(async () => (await import('../settings/network-dialog.tsx')).NetworkDialog);

const ZONES: { value: AccessZone; label: string }[] = [
  { value: 'prod', label: '现网' },
  { value: 'green', label: '测试区（绿）' },
  { value: 'blue', label: '测试区（蓝）' },
];

/** Release builds always use the production zone. */
const ONLY_ZONE: AccessZone | undefined = BUILD_FLAVOR === 'prod' ? 'prod' : undefined;

export function LoginPage() {
  // Undefined unless the build fixes the zone, so that the user has to choose one.
  const [zone, setZone] = useState(ONLY_ZONE);
  const [hasConsented, setConsented] = useState(false);
  const [reauthReason, setReauthReason] = useState<string | null>(null);
  // Holds back the validation messages until the first attempt. It stays set, so later they follow
  // the inputs directly.
  const [wasSubmitted, setSubmitted] = useState(false);
  const [isNetworkOpen, setNetworkOpen] = useState(false);
  const { busy, error, run } = useAction();

  useEffect(() => {
    // Asked once on mount. If that fails, the reason stays null and the form appears without one.
    zarn.auth.consumeReauthReason().then(setReauthReason, () => undefined);
  }, []);

  function logIn() {
    setSubmitted(true);
    // Nothing is sent for an incomplete form; `validate` explains what is missing in the notice.
    if (!zone || !hasConsented) return;
    void run(async () => {
      // The zone must be saved before `signIn` starts. A refusal comes back as `ok: false` and not
      // as a rejection, so it is thrown to stop the sequence and reach the notice.
      const saved = await zarn.app.setAccessZone(zone);
      if (!saved.ok) throw new Error(saved.error || '接入区域保存失败');
      await signIn();
    }, '登录失败，请重试');
  }

  // A missing input comes before a failed sign-in, and that before the reason for signing in
  // again, which is hidden while busy. Each falsy part lets the next one through.
  const notice = (wasSubmitted && validate(zone, hasConsented)) || error || (!busy && reauthReason);
  return (
    <main className={styles.page}>
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and reload the page.
          event.preventDefault();
          logIn();
        }}
      >
        <Mascot />
        <h1 className={styles.title}>PelvoDevu</h1>
        <p className={styles.subtitle}>在你的电脑上替你把事情做完的助手</p>
        {!ONLY_ZONE && (
          <>
            <p className={styles.caption}>接入区域</p>
            <Choice label="接入区域" options={ZONES} value={zone} disabled={busy} onChange={setZone} />
          </>
        )}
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
      <button type="button" className={styles.network} onClick={() => setNetworkOpen(true)}>
        网络设置
      </button>
      {isNetworkOpen && <NetworkDialog onClose={() => setNetworkOpen(false)} />}
    </main>
  );
}

/** Returns the validation message, or an empty string if the form is complete. */
function validate(zone: AccessZone | undefined, hasConsented: boolean): string {
  // With both missing, the zone is asked for first. In release builds it is preset, so only the
  // consent can be missing.
  if (!zone) return '请先选择接入区域';
  return hasConsented ? '' : '请先阅读并同意《服务协议》和《隐私政策》';
}
