export type BuildFlavor = 'prod' | 'debug';

/** Set at build time. Running from source counts as "debug". */
export const BUILD_FLAVOR: BuildFlavor = process.env.BUILD_FLAVOR === 'prod' ? 'prod' : 'debug';

/** Returns the environment variable "ZARN_" + name. A release build has no such settings, and always returns undefined. */
export function debugSetting(name: string): string | undefined {
  // Compared here, and not through the constant, so that the bundler leaves the lookup out.
  return process.env.BUILD_FLAVOR === 'prod' ? undefined : process.env[`ZARN_${name}`];
}
