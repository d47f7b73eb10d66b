/*
 * Wires up the drive for one user: sign-in, address look-up, local copies, the file service and
 * the bridge for skills. The parts share one network setup, and the user's signal reaches both the
 * sign-in and the file service. Tokens come from the device sign-in if it is configured, otherwise
 * from the account through `getAccessToken`. Changes of state and transfer progress go out as
 * broadcasts.
 */
import { openUserStore } from '#core/account';
import { type UserScope, applyAccessZoneToUrl } from '#core/base';
import { IPC } from '#shared/bridge/contract';
import { createCloudDriveAuthService } from './auth/auth-service.ts';
import { createDriveFormPoster } from './auth/poster.ts';
import type { DriveDeps } from './create-drive.ts';
import { createDriveBaseUrlResolver } from './rest/base-url.ts';
import { createCloudFilesService } from './service/cloud-files.ts';
import { driveFolders } from './service/folders.ts';
import { LocalCopies } from './service/local-copies.ts';
import { createDriveSkillBridge } from './tool/skill-bridge.ts';

const DRIVE_CONFIG_URL = 'https://gateway.pelvodevu.example/drive/config';
const DRIVE_DEFAULT_BASE_URL = 'https://drive.pelvodevu.example';
/** How long a skill's request waits for the user to scan the QR code. */
const SKILL_AUTHORIZATION_WAIT_MS = 90_000;

export type UserDrive = ReturnType<typeof openUserDrive>;

/** Builds the drive's services for one user. Once they have left, no operation gets a token. */
export function openUserDrive(deps: DriveDeps, { root, signal }: UserScope) {
  const { log: logger, routes, broadcast } = deps;
  const network = {
    logger,
    // The route is looked up by URL when a request needs it, so a changed proxy setting doesn't
    // need a new drive.
    agentProvider: (url: string) => routes.resolveAppProxyAgent(url),
    fallbackAgentProvider: (url: string) => routes.resolveFallbackAgent(url),
  };

  async function getAccessToken(options?: { force?: boolean }): Promise<string | null> {
    const token = signal.aborted ? null : await deps.getAccessToken(options);
    // The user may have left while the token was fetched, so the signal is checked again and the
    // late token dropped.
    return signal.aborted ? null : token;
  }

  // Passed on as a function, so the addresses and the access zone are read when needed and not
  // fixed here. The zone is applied to the config address only.
  function addresses() {
    const { driveConfig = DRIVE_CONFIG_URL, drive = DRIVE_DEFAULT_BASE_URL } = deps.addresses();
    return { configUrl: applyAccessZoneToUrl(driveConfig, deps.accessZone()), defaultBaseUrl: drive };
  }

  const auth = createCloudDriveAuthService({
    signal,
    store: openUserStore(deps.platform, root),
    logger,
    poster: createDriveFormPoster(network),
    onChange: (state) => broadcast(IPC.cloudFiles.authorizeState, state),
  });
  // The service and `close` must share this instance, or closing would miss the copies that the
  // service uses.
  const copies = new LocalCopies(root);
  const folders = driveFolders(root);
  const baseUrl = createDriveBaseUrlResolver({ ...network, addresses });
  const service = createCloudFilesService({
    ...network,
    platform: deps.platform,
    signal,
    getAccessToken,
    deviceAuth: auth,
    baseUrlProvider: baseUrl,
    folders,
    copies,
    onTransferProgress: (progress) => broadcast(IPC.cloudFiles.transferProgress, progress),
  });
  // A configured device sign-in decides alone: if it has no token, the account isn't asked
  // instead.
  const hasToken = async () => (auth.isConfigured() ? auth.hasToken() : !!(await getAccessToken()));
  return {
    auth,
    hasToken,
    service,
    baseUrl,
    executor: createDriveSkillBridge({
      service,
      requireFile: (...file) => deps.limits.requireFile(...file),
      hasToken,
      logger,
    }),
    // Waits for the user only with a device sign-in. Otherwise there is nothing to scan, and a
    // forced token request gives the answer.
    ensureAuthorization: async () =>
      auth.isConfigured()
        ? auth.waitForAuthorized(SKILL_AUTHORIZATION_WAIT_MS)
        : !!(await getAccessToken({ force: true })),
    // Closes the local copies only; the sign-in and the service have the user's signal to go by.
    close: () => copies.close(),
  };
}
