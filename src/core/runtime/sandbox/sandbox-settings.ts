import {
  type SandboxSecurityConfig,
  isAbsoluteSandboxPath,
  normalizeSandboxPath,
  readDomains,
} from '#shared/agent/sandbox';
import type { AgentConfig } from '../config/agent-config.ts';
import type { AgentControl } from '../contract.ts';
import { parseRuntimePolicyYaml, renderRuntimePolicyYaml } from './policy.ts';
import { patchSandboxSection, readSandboxEnabled } from './sandbox-section.ts';

export interface SandboxSettingsDeps {
  agent: Pick<AgentControl, 'restart'>;
  agentConfig: Pick<AgentConfig, 'readSandbox' | 'patch' | 'writePolicy'>;
}

/** Settings for the sandbox in which the signed-in user's agent runs its tools. */
export class SandboxSettings {
  readonly #deps: SandboxSettingsDeps;
  /** Stays set after a failed save, so that the next one applies what was already written. */
  #isRestartDue = false;

  constructor(deps: SandboxSettingsDeps) {
    this.#deps = deps;
  }

  /** Returns the stored rules even while the sandbox is disabled. */
  async readSandboxSecurityConfig(): Promise<SandboxSecurityConfig> {
    const { config, policy } = await this.#deps.agentConfig.readSandbox();
    return { enabled: readSandboxEnabled(config), ...parseRuntimePolicyYaml(policy) };
  }

  /** Throws an error with a user-facing message. */
  async writeSandboxSecurityConfig({ enabled, filesystem, network }: SandboxSecurityConfig): Promise<void> {
    const { agent, agentConfig } = this.#deps;
    if (enabled) {
      const { allowedDomains, blockedDomains } = network.egress;
      const policy = renderRuntimePolicyYaml({
        filesystem: {
          allowRead: normalizePathList(filesystem.allowRead),
          allowWrite: normalizePathList(filesystem.allowWrite),
          denyRead: normalizePathList(filesystem.denyRead),
          denyWrite: normalizePathList(filesystem.denyWrite),
        },
        network: {
          disableAll: network.disableAll === true,
          egress: { allowedDomains: checkDomains(allowedDomains), blockedDomains: checkDomains(blockedDomains) },
        },
      });
      // Write the rules first so that the sandbox never runs with outdated ones.
      if (await agentConfig.writePolicy(policy)) this.#isRestartDue = true;
    }
    const isSwitched = await agentConfig.patch((text) =>
      enabled || /^sandbox:/m.test(text) ? patchSandboxSection(text, enabled, true) : text,
    );
    if (isSwitched) this.#isRestartDue = true;
    if (!this.#isRestartDue) return;
    await agent.restart();
    this.#isRestartDue = false;
  }
}

/** A single word is accepted here: the page has read it from an address, or an earlier version has stored it. */
function checkDomains(domains: string[]): string[] {
  const read = (domain: string) => readDomains(domain) ?? readDomains(`http://${domain}`);
  return [...new Set(domains.flatMap((domain) => read(domain) ?? refuse(`不是域名: ${domain}`)))];
}

function normalizePathList(paths: string[]): string[] {
  return [...new Set(paths.filter((path) => path.trim()).map(validateSandboxPath))];
}

function refuse(message: string): never {
  throw new Error(message);
}

function validateSandboxPath(raw: string): string {
  const path = normalizeSandboxPath(raw);
  if (!isAbsoluteSandboxPath(path)) refuse(`路径必须是绝对路径: ${raw}`);
  if (/[\u0000-\u001f]/.test(path)) refuse(`路径含非法控制字符: ${raw}`);
  return path;
}
