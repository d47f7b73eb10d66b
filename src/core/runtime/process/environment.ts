import { join } from 'node:path';
import { type BuildFlavor, type DeviceInfo, buildRuntimeEnv, logDayKey } from '#core/base';
import { EXPERT_REPO_VARIABLE } from '#shared/agent/protocol';
import type { LaunchForm } from './launch-form.ts';

export interface RuntimePorts {
  agent: number;
  gateway: number;
  web: number;
}

export interface EnvironmentSource {
  workspaceDir: string;
  resourcesDir: string;
  /** Contains one subdirectory per day. */
  logDir: string;
  form: LaunchForm;
  flavor: BuildFlavor;
  ports: RuntimePorts;
  device: DeviceInfo;
  /** Proxy variables for both children. */
  proxy: Record<string, string>;
  /** Variables for the bundled runtimes. */
  runtimes: Record<string, string>;
  /** Variables for the memory sidecar. Empty if it isn't installed. */
  memory: Record<string, string>;
  /** The repository that both children get expert packages from. */
  expertRepoUrl: string;
  /** Addresses of the core's local proxies, for the agent server. */
  services: Record<string, string>;
}

const LOOPBACK = '127.0.0.1';

/**
 * The environment shared by both children. Other processes can read it, so it contains only those secrets that the
 * agent's tools can't get any other way.
 */
function buildEnv(source: EnvironmentSource) {
  const { workspaceDir, resourcesDir, logDir, form, flavor, ports, proxy, runtimes, memory, expertRepoUrl } = source;
  const dayLogDir = join(logDir, logDayKey(new Date()));
  return buildRuntimeEnv({
    REZUVEVOVIZ_DATA_DIR: workspaceDir,
    REZUVEVOVIZ_HOME: workspaceDir,
    REZUVEVOVIZ_WORKSPACE: workspaceDir,
    REZUVEVOVIZ_LOG_DIR: dayLogDir,
    REZUVEVOVIZ_CORE_LOG_DIR: dayLogDir,
    REZUVEVOVIZ_LOG_DATE_ROOT: logDir,
    REZUVEVOVIZ_AGENT_SERVER_PORT: String(ports.agent),
    REZUVEVOVIZ_GATEWAY_PORT: String(ports.gateway),
    REZUVEVOVIZ_WEB_PORT: String(ports.web),
    AGENT_SERVER_HOST: LOOPBACK,
    AGENT_SERVER_PORT: String(ports.agent),
    [EXPERT_REPO_VARIABLE]: expertRepoUrl,
    ...runtimes,
    ZARN_APP_RESOURCES_DIR: resourcesDir,
    ZARN_SHADOW_HOST_EXE: join(resourcesDir, 'ruzuza-zeri/ruzuza-zeri.exe'),
    ZARN_SHADOW_HOST_PROTOCOL: '1',
    // Only releases ship the private prompts.
    PELVO_PROMPT_ASSETS: flavor === 'prod' && form.kind !== 'source' ? 'required' : '',
    OVQ_TIMEOUT: process.env.OVQ_TIMEOUT || '180',
    REZUVEVOVIZ_DESKTOP: '1',
    REZUVEVOVIZ_AGENT_PREWARM: '0',
    ...proxy,
    PYTHONIOENCODING: 'utf-8',
    PYTHONUTF8: '1',
    PYTHONNOUSERSITE: '1',
    LC_ALL: 'C.UTF-8',
    ...memory,
  });
}

export function buildAgentEnv(source: EnvironmentSource): Record<string, string> {
  const { device, services } = source;
  return {
    ...buildEnv(source),
    ...services,
    AGENT_RUNTIME_DEVICE_ID: device.deviceId,
    ZARN_RISK_CONTROL: process.env.ZARN_RISK_CONTROL?.trim().toLowerCase() === 'off' ? 'off' : 'on',
    ZARN_DEVICE_HOSTNAME: device.hostname,
    ZARN_DEVICE_SANDBOX_SYSTEM: device.sandboxSystem,
  };
}

export function buildGatewayEnv(source: EnvironmentSource): Record<string, string> {
  const { ports } = source;
  const { EXTENSION_DIRS: _agentOnly, ...common } = buildEnv(source);
  return {
    ...common,
    REZUVEVOVIZ_SKIP_SYSTEM_FILE_SYNC: '1',
    AGENT_SERVER_URL: `ws://${LOOPBACK}:${ports.agent}`,
    GATEWAY_HOST: LOOPBACK,
    GATEWAY_PORT: String(ports.gateway),
    WEB_HOST: LOOPBACK,
    WEB_PORT: String(ports.web),
  };
}
