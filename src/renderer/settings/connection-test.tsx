import { type FormEvent, useState } from 'react';
import type { ProxyTestResult } from '#shared/network/network';
import { zarn } from '../bridge/zarn.ts';
import { useT } from '../preferences/translate.ts';
import { Button } from '../ui/button.tsx';
import { TextField } from '../ui/text-field.tsx';
import { useAction } from '../ui/use-action.ts';
import { describeTest } from './connection-result.ts';
import { SettingRow } from './setting-row.tsx';
import styles from './connection-test.module.css';

/** Tests a URL with the saved proxy settings. */
export function ConnectionTest({ isBlocked }: { isBlocked: boolean }) {
  const t = useT();
  const [url, setUrl] = useState('');
  const [result, setResult] = useState<ProxyTestResult>();
  const { busy, error, run } = useAction();

  function test(event: FormEvent) {
    event.preventDefault();
    setResult(undefined);
    void run(async () => setResult(await zarn.network.testAppProxy(url)), t('network.test.failed'));
  }

  const isShown = !isBlocked && !busy;
  const success = isShown && result?.ok && (
    <span role="status" className={styles.success}>
      {describeTest(result)}
    </span>
  );
  const hint = success || t(isBlocked ? 'network.test.unsaved' : 'network.test.hint');
  const failure = error || (result && !result.ok && describeTest(result)) || '';
  return (
    <form className={styles.test} onSubmit={test}>
      <SettingRow label={t('network.test')} hint={hint} error={isShown ? failure : ''} controlId="network-test">
        <div className={styles.entry}>
          <TextField
            id="network-test"
            value={url}
            placeholder="www.example.com"
            disabled={busy}
            onChange={(event) => setUrl(event.target.value)}
          />
          <Button type="submit" disabled={busy || isBlocked}>
            {busy ? t('network.test.running') : t('network.test.start')}
          </Button>
        </div>
      </SettingRow>
    </form>
  );
}
