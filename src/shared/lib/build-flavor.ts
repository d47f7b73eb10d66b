export type BuildFlavor = 'prod' | 'debug';

/** Set at build time. Running from source counts as "debug". */
export const BUILD_FLAVOR: BuildFlavor = process.env.BUILD_FLAVOR === 'prod' ? 'prod' : 'debug';
