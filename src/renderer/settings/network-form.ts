import type { AppProxyConfig, AppProxyInput, AppProxyMode } from '#shared/network/network';
import { formatProxyAddress } from '#shared/network/proxy-address';

/** Form state of the proxy settings. All fields but `mode` describe the manual proxy. */
export interface NetworkForm {
  mode: AppProxyMode;
  address: string;
  username: string;
  /** Leave empty to keep the stored password. */
  password: string;
  noProxy: string;
}

export function toForm({ mode, manual }: AppProxyConfig): NetworkForm {
  const { username = '', noProxy = '' } = manual ?? {};
  return { mode, address: manual ? formatProxyAddress(manual) : '', username, password: '', noProxy };
}

export function toInput({ mode, ...manual }: NetworkForm): AppProxyInput {
  return mode === 'manual' ? { mode, manual } : { mode };
}

/** The core keeps the stored password only if the proxy address and user name are unchanged. */
export function keepsPassword(form: NetworkForm, stored: AppProxyConfig): boolean {
  if (!stored.manual?.hasPassword) return false;
  const { address, username } = toForm(stored);
  return form.address.trim() === address && form.username.trim() === username;
}
