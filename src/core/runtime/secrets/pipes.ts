import type { Platform } from '#shell';

/** The private channels between the core, the agent and the gateway. */
const PIPE_CHANNELS = [
  'agentE2a',
  'model',
  'ostrum',
  'ostrumLlm',
  'upload',
  'relay',
  'cron',
  'expertRepo',
  'billing',
  'desktopAgent',
] as const;

export type PipeChannel = (typeof PIPE_CHANNELS)[number];

export function pipePaths(platform: Pick<Platform, 'pipePath'>): Record<PipeChannel, string> {
  return Object.fromEntries(PIPE_CHANNELS.map((key) => [key, platform.pipePath(key)])) as Record<PipeChannel, string>;
}
