import { useState } from 'react';
import { useAppStore, useExpertStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { CloseButton } from '../ui/close-button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';

/** Experts run only on this computer, so a summon in the cloud environment asks to leave it. */
export function CloudSwitchConfirmModal() {
  const request = useExpertStore((state) => state.cloudSwitchRequest);
  const setRequest = useExpertStore((state) => state.setCloudSwitchRequest);
  const [isBusy, setBusy] = useState(false);
  if (!request) return null;
  const { expert, resume } = request;

  function cancel(): void {
    if (!isBusy) setRequest(null);
  }

  async function confirm(): Promise<void> {
    setBusy(true);
    await useAppStore.getState().setEnvironment('本地');
    setBusy(false);
    if (useAppStore.getState().environment !== '本地') return;
    setRequest(null);
    resume();
  }

  return (
    <MessageModal
      title="切换到本地环境？"
      label="切换到本地环境"
      onClose={cancel}
      buttons={
        <>
          <Button disabled={isBusy} onClick={cancel}>
            取消
          </Button>
          <Button kind="primary" disabled={isBusy} autoFocus onClick={() => void confirm()}>
            {isBusy ? '切换中…' : '切换并召唤'}
          </Button>
          <CloseButton onClose={cancel} />
        </>
      }
    >
      {`${expert.type === 'team' ? '专家团' : '专家'}「${expert.displayName}」是本地环境能力，云端模式下暂不可用。切换到本地环境后继续召唤。`}
    </MessageModal>
  );
}
