import type { MarketAccount } from '#core/account';
import type { ZoneAddresses } from '#core/base';
import type { AppProxy, Runtime } from '#core/runtime';
import type { Broadcast } from '#shared/bridge/contract';
import type { Platform } from '#shell';
import type { InstallHandlersDeps } from './install/handlers.ts';

type InstallDeps = Pick<
  InstallHandlersDeps,
  | 'resourcesDir'
  | 'dialogs'
  | 'authorize'
  | 'listAgentSkills'
  | 'connectorOfSkill'
  | 'whileUnused'
  | 'onUninstalled'
  | 'onChanged'
  | 'log'
>;

export interface SkillsDeps extends Required<InstallDeps> {
  dataDir: string;
  platform: Platform;
  account: MarketAccount;
  routes: AppProxy;
  addresses(): Pick<ZoneAddresses, 'market' | 'platformAgentId'>;
  runtime: Pick<Runtime, 'provided' | 'service' | 'expertRepo'>;
  /** Safe mode runs no automatic updates and installs no dependencies. */
  isSafeMode: boolean;
  /** Whether a task is at work. One that only waits for the user is not. */
  isWorking(): boolean;
  broadcast: Broadcast;
}
