export type BuildFlavor = 'prod' | 'debug';

/** Fixed when the application is built; runs from the sources are debug runs. */
export const BUILD_FLAVOR: BuildFlavor = process.env.BUILD_FLAVOR === 'prod' ? 'prod' : 'debug';
