import { create } from 'zustand';
import { EMPTY_NETWORK, type SandboxNetwork, type SandboxSecurityConfig, hasNetworkRules } from '#shared/agent/sandbox';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, userSwitch } from '../store/index.ts';
import { isReachable, mayRequestWeb } from './web-access.ts';

const CUT_OFF: SandboxNetwork = { ...EMPTY_NETWORK, disableAll: true };

/** The user's rules for the agent's network. It counts as cut off until the core has said what they are. */
const useNetwork = create(() => CUT_OFF);
const apply = ({ enabled, network }: SandboxSecurityConfig) =>
  useNetwork.setState(enabled ? network : EMPTY_NETWORK, true);

zarn.rezuvevoviz.onSandboxChanged(apply);
userSwitch.register({
  reset: () => useNetwork.setState(CUT_OFF, true),
  init: () => zarn.rezuvevoviz.getSandboxSecurityConfig().then(apply, () => undefined),
});

/** Whether what is drawn in the conversation may request other hosts without a click. */
export function useWebAccess(conversationId: string | undefined): boolean {
  const isLimited = useNetwork(hasNetworkRules);
  return useAppStore((state) => mayRequestWeb(state.conversations, conversationId, isLimited));
}

export function useIsReachable(url: string | undefined): boolean {
  return useNetwork((network) => isReachable(network, url));
}
