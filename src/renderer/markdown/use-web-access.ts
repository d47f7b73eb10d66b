import { create } from 'zustand';
import { type SandboxSecurityConfig, hasNetworkRules } from '#shared/agent/sandbox';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, userSwitch } from '../store/index.ts';
import { mayRequestWeb } from './web-access.ts';

/** The user's rules for the agent's network count as set until the core has said that there are none. */
const useSandbox = create(() => ({ hasNetworkRules: true }));
const apply = ({ enabled, network }: SandboxSecurityConfig) =>
  useSandbox.setState({ hasNetworkRules: enabled && hasNetworkRules(network) });

zarn.rezuvevoviz.onSandboxChanged(apply);
userSwitch.register({
  reset: () => useSandbox.setState({ hasNetworkRules: true }),
  init: () => zarn.rezuvevoviz.getSandboxSecurityConfig().then(apply, () => undefined),
});

/** Whether what is drawn in the conversation may request other hosts without a click. */
export function useWebAccess(conversationId: string | undefined): boolean {
  const { hasNetworkRules: isLimited } = useSandbox();
  return useAppStore((state) => mayRequestWeb(state.conversations, conversationId, isLimited));
}
