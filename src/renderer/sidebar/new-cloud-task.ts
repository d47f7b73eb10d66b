import { showToast, useAppStore } from '../store/index.ts';
import { clearSelection } from './selection/selection-store.ts';

/** Resolves to false if the cloud could not be entered. The user has then been told why. */
export async function startNewCloudTask(): Promise<boolean> {
  const { environmentSwitching, enterEnvironment, setWorkspace, beginNewConversation } = useAppStore.getState();
  if (environmentSwitching) {
    showToast('正在切换运行环境，请稍后再试');
    return false;
  }
  clearSelection();
  if (!(await enterEnvironment('云端'))) return false;
  setWorkspace(undefined);
  beginNewConversation({ keepEnvironment: true });
  return true;
}
