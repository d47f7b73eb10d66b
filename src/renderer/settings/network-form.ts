import type { AppProxyConfig, AppProxyInput, AppProxyMode } from '#shared/network/network';
import { formatProxyAddress } from '#shared/network/proxy-address';

/** The way to the network as the user edits it. All but the mode describes the manual proxy. */
export interface NetworkForm {
  mode: AppProxyMode;
  address: string;
  username: string;
  /** Empty: the stored one stays. */
  password: string;
  noProxy: string;
}

export function toForm(config: AppProxyConfig): NetworkForm {
  if (config.mode !== 'manual') return { mode: config.mode, address: '', username: '', password: '', noProxy: '' };
  const { username = '', noProxy = '' } = config.manual;
  return { mode: 'manual', address: formatProxyAddress(config.manual), username, password: '', noProxy };
}

export function toInput({ mode, ...manual }: NetworkForm): AppProxyInput {
  return mode === 'manual' ? { mode, manual } : { mode };
}

/** The core gives a password to no other proxy or user than those it was entered for. */
export function keepsPassword(form: NetworkForm, stored: AppProxyConfig): boolean {
  if (stored.mode !== 'manual' || !stored.manual.hasPassword) return false;
  const { address, username } = toForm(stored);
  return form.address.trim() === address && form.username.trim() === username;
}

/** The programs of the agent learn their way when they start; automatic and system are the same to them. */
export function restartsAgent(form: NetworkForm, stored: AppProxyConfig): boolean {
  return [form.mode, stored.mode].some((mode) => mode === 'none' || mode === 'manual');
}
