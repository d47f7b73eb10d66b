/*
 * Selects from the core's secrets what a child process gets. Both roles receive the shared tokens,
 * the device id and the pipes, and the role decides which further fields are added. The result is
 * a plain object; sending it is left to the caller.
 */
import { type E2aTransportMode, e2aTransportMode } from '../process/e2a-transport.ts';
import type { ChildRole } from '../process/supervised-child.ts';
import type { LocalAuth } from './local-auth.ts';
import type { PhoneSecret } from './phone-secret.ts';
import type { PipeChannel } from './pipes.ts';
import type { RuntimeSecrets } from './runtime-secrets.ts';

/** The first frame written to a child's stdin. */
export type SecretsFramePayload = CommonFields & (AgentFields | GatewayFields);

interface CommonFields {
  e2aToken: string;
  uploadToken: string;
  billingToken: string;
  deviceId: string;
  uid?: string;
  /** The core's own executable. */
  desktopExe: string;
  e2aTransport: E2aTransportMode;
  /**
   * Leaving the channel out of the type makes the compiler reject code that reads it from a frame.
   */
  pipes: Record<Exclude<PipeChannel, 'desktopAgent'>, string>;
}

/**
 * `ostrum.modelProxyKey` has the same value as `proxyKey`, and `serviceToken` is the core's
 * `memoryServiceToken`.
 */
interface AgentFields {
  proxyKey: string;
  pluginWsToken: string;
  ostrum: { serviceToken: string; modelProxyKey: string };
}

interface GatewayFields {
  localAuth: LocalAuth;
  apiKey?: string;
}

/**
 * Holds more than one child may see, so it must not be sent itself.
 */
export interface FrameSource {
  secrets: RuntimeSecrets;
  pipes: Record<PipeChannel, string>;
  deviceId: string;
  phone: PhoneSecret;
}

/** Each child receives only the secrets it needs. */
export function buildSecretsFramePayload(role: ChildRole, source: FrameSource): SecretsFramePayload {
  const { secrets, deviceId, phone } = source;
  // Only the core talks to the desktop-control host.
  const { desktopAgent: _, ...pipes } = source.pipes;
  const { uid, apiKey } = phone;
  const { e2aToken, uploadToken, billingToken, proxyKey, pluginWsToken, memoryServiceToken, localAuth } = secrets;
  // A role other than `agent` gets the gateway's fields. An absent or empty `apiKey` leaves no key
  // in the frame, as with `uid` below.
  const own =
    role === 'agent'
      ? { proxyKey, pluginWsToken, ostrum: { serviceToken: memoryServiceToken, modelProxyKey: proxyKey } }
      : { localAuth, ...(apiKey && { apiKey }) };
  return {
    e2aToken,
    uploadToken,
    billingToken,
    deviceId,
    ...(uid && { uid }),
    desktopExe: process.execPath,
    e2aTransport: e2aTransportMode(),
    pipes,
    ...own,
  };
}
