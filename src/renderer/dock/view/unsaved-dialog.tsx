import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { findUnsavedTabs, saveTabs, useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { Button } from '../../ui/button.tsx';
import { MessageModal } from '../../ui/message-modal.tsx';

interface UnsavedDialogProps {
  /** The tabs that are about to close. */
  tabIds: readonly string[];
  /** The changes are saved, or the user has given them up. */
  onProceed(): void;
  /** Omit it if the tabs can't stay. */
  onCancel?: () => void;
  /** Says why the tabs close, if it isn't what the user has just asked for. */
  reason?: string;
  /** What happens to the changes if they aren't saved. */
  otherwise?: string;
}

/** Asks about the tabs that have changes. Without any, it proceeds at once. */
export function UnsavedDialog(props: UnsavedDialogProps) {
  const [changed, setChanged] = useState<string[]>();
  const check = useEffectEvent(() => findUnsavedTabs(props.tabIds));
  const decide = useEffectEvent((found: string[]) => (found.length > 0 ? setChanged(found) : props.onProceed()));
  useEffect(() => {
    let isOpen = true;
    void check().then((found) => isOpen && decide(found));
    return () => {
      isOpen = false;
    };
  }, []);
  return changed && <UnsavedQuestion {...props} tabIds={changed} />;
}

function UnsavedQuestion({
  tabIds,
  onProceed,
  onCancel,
  reason = '',
  otherwise = '不保存将会丢失',
}: UnsavedDialogProps) {
  const unsaved = useUnsavedTabs();
  const unsavedNow = tabIds.flatMap((id) => unsaved[id] ?? []);
  /** Set while they are being saved, so that the question stays the same until the end. */
  const [saving, setSaving] = useState<typeof unsavedNow>();
  const isSaving = saving !== undefined;
  const tabs = saving ?? unsavedNow;
  const canSave = tabs.some((tab) => 'save' in tab);
  const [error, setError] = useState<string>();
  const isCancelled = useRef(false);

  // A save that was running when the user closed the tab may end meanwhile.
  const isSaved = unsavedNow.length === 0;
  const proceedUnlessSaving = useEffectEvent(() => isSaving || onProceed());
  useEffect(() => {
    if (isSaved) proceedUnlessSaving();
  }, [isSaved]);

  const inCloud = tabs.filter((tab) => 'saveToCloud' in tab);
  const terminals = tabs.filter((tab) => 'isBusy' in tab);
  const onDisk = tabs.filter((tab) => !('saveToCloud' in tab || 'isBusy' in tab));

  /** Possible at any time, since an upload may wait minutes for the network. It goes on without the question. */
  function cancel(): void {
    if (!onCancel) return;
    isCancelled.current = true;
    onCancel();
  }

  async function saveAll(isForCloud: boolean): Promise<void> {
    setSaving(tabs);
    const failed = await saveTabs(tabIds, isForCloud);
    if (isCancelled.current) return;
    if (failed.length === 0) return onProceed();
    setSaving(undefined);
    setError(`${quoted(failed)}未能保存，原因见提示或它的标签页。`);
  }

  const texts = [reason];
  if (onDisk.length > 0) texts.push(`${namesOf(onDisk)}有未保存的修改，${otherwise}。`);
  if (inCloud.length > 0) {
    texts.push(onDisk.length > 0 ? '「保存」只更新这台电脑上的副本，' : '修改已保存在这台电脑上，');
    texts.push(`云空间里的${namesOf(inCloud)}还没有这些修改。`);
  }
  if (terminals.length > 0) texts.push(`${namesOf(terminals)}里还有程序在运行，关闭会结束它。`);
  let title = '结束正在运行的程序？';
  if (inCloud.length > 0) title = '保存回云空间？';
  if (onDisk.length > 0) title = '放弃修改？';
  if (canSave) title = '保存修改？';
  let refusal = terminals.length > 0 ? '结束' : '稍后再说';
  if (inCloud.length > 0) refusal = '稍后再说';
  if (onDisk.length > 0) refusal = '不保存';
  return (
    <MessageModal
      title={title}
      error={error}
      onClose={cancel}
      buttons={
        <>
          {onCancel && <Button onClick={cancel}>取消</Button>}
          <Button disabled={isSaving} onClick={onProceed}>
            {refusal}
          </Button>
          {canSave && (
            <Button
              kind={inCloud.length > 0 ? 'quiet' : 'primary'}
              autoFocus={inCloud.length === 0}
              disabled={isSaving}
              onClick={() => saveAll(false)}
            >
              保存
            </Button>
          )}
          {inCloud.length > 0 && (
            <Button kind="primary" autoFocus disabled={isSaving} onClick={() => saveAll(true)}>
              保存回云空间
            </Button>
          )}
        </>
      }
    >
      {texts.join('')}
    </MessageModal>
  );
}

const quoted = (names: string[]) => names.map((name) => `「${name}」`).join('');
const namesOf = (tabs: { name: string }[]) => quoted(tabs.map(({ name }) => name));
