import type { Log } from '#core/base';
import { type BillingProxyDeps, createBillingProxy } from './billing-proxy.ts';
import type { ToolAccess } from './cloud-call.ts';
import { createFileUploadProxy } from './file-upload-proxy.ts';
import { PluginWsProxy } from './plugin-ws-proxy.ts';
import { type BehaviorHandler, createSkillApiProxy } from './skill-api-proxy.ts';

/** The cloud endpoints that the agent uses in the current access zone. */
export interface AgentServices {
  skillApi: string;
  fileUpload: string;
  billing: { taskStatus: string };
  pluginChannel: string;
}

export interface CloudProxiesDeps extends ToolAccess, Pick<BillingProxyDeps, 'onRoundCost'> {
  services(): AgentServices;
  tokens: { skillApiToken: string; uploadToken: string; billingToken: string; pluginWsToken: string };
  pipes: { upload: string; billing: string };
  behaviorHandler?: BehaviorHandler;
  log: Log;
}

/** Local proxies to the cloud services. Each adds the account credential, which the agent never sees. */
export class CloudProxies {
  readonly #deps: CloudProxiesDeps;
  readonly #skillApi;
  readonly #pluginWs;
  readonly #all;

  constructor(deps: CloudProxiesDeps) {
    const { services, tokens, pipes, behaviorHandler, onRoundCost, requireHost, account, routes, log } = deps;
    const shared = { account, routes, log };
    this.#deps = deps;
    this.#skillApi = createSkillApiProxy({
      ...shared,
      requireHost,
      token: () => tokens.skillApiToken,
      skillApi: () => services().skillApi,
      behaviorHandler,
    });
    this.#pluginWs = new PluginWsProxy({
      ...shared,
      requireHost,
      token: () => tokens.pluginWsToken,
      pluginChannel: () => services().pluginChannel,
    });
    const upload = createFileUploadProxy({
      ...shared,
      token: () => tokens.uploadToken,
      pipePath: pipes.upload,
      uploadBase: () => services().fileUpload,
    });
    const billing = createBillingProxy({
      ...shared,
      token: () => tokens.billingToken,
      pipePath: pipes.billing,
      taskStatus: () => services().billing.taskStatus,
      onRoundCost,
    });
    this.#all = [this.#skillApi, this.#pluginWs, upload, billing];
  }

  async start(): Promise<void> {
    await Promise.all(this.#all.map((proxy) => proxy.start()));
  }

  dispose(): void {
    for (const proxy of this.#all) proxy.dispose();
  }

  /** Environment variables that point the agent server and its skills at the proxies. */
  agentEnvironment(): Record<string, string> {
    const { tokens, services, behaviorHandler } = this.#deps;
    return {
      ZARN_SKILL_API_BASE: this.#skillApi.origin,
      ZARN_SKILL_TOKEN: tokens.skillApiToken,
      ...(behaviorHandler && { ZARN_BEHAVIOR_SECURITY: '1' }),
      AGENT_RUNTIME_MCP_RUN: this.#pluginWs.url,
      AGENT_RUNTIME_MCP_UPSTREAM: services().pluginChannel,
    };
  }
}
