import type { Feature, Log, NetworkRoutes, UserArea, UserScope, ZoneAddresses } from '#core/base';
import type { AccessZone } from '#shared/account/account';
import type { AreaHandlers, Broadcast } from '#shared/bridge/contract';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { readCloudDriveAuthConfig } from './auth/config.ts';
import { driveFolders } from './service/folders.ts';
import { createDriveApiProxy } from './tool/drive-api-proxy.ts';
import type { UserDrive } from './user-drive.ts';

export interface DriveDeps {
  dataDir: string;
  platform: Pick<Platform, 'pipePath' | 'protect' | 'unprotect' | 'markFromWeb'>;
  log: Log;
  routes: NetworkRoutes;
  broadcast: Broadcast;
  addresses(): Pick<ZoneAddresses, 'drive' | 'driveConfig'>;
  accessZone(): AccessZone;
  /** Returns the account's token for the drive. */
  getAccessToken(options?: { force?: boolean }): Promise<string | null>;
  skillToken(): string;
  /** Whether a turn of the conversation is running. */
  isAtWork(conversationId: string): boolean;
  /** What the core may do for the agent. Both reject with a `ToolError` that names the rule. */
  limits: {
    requireHost(url: string): Promise<void>;
    requireFile(path: string, access: 'read' | 'write'): Promise<void>;
  };
}

export interface Drive extends Feature {
  handlers: { cloudFiles: AreaHandlers<'cloudFiles'> };
  /** Tells the agent's skills where the drive server listens. */
  agentEnvironment(): Record<string, string>;
  /** Call it when another program gets a file or folder. */
  notePassedOn(path: string): void;
}

/** The cloud drive, for the window and for the agent's skills. Its client loads on first use. */
export async function createDrive(deps: DriveDeps): Promise<Drive> {
  let user: UserScope | undefined;
  let opened: Promise<UserDrive> | undefined;

  function drive(): Promise<UserDrive> {
    const scope = user;
    if (!scope) return Promise.reject(new ZarnError('请先登录', 'NOT_SIGNED_IN'));
    return (opened ??= import('./user-drive.ts').then(({ openUserDrive }) => openUserDrive(deps, scope)));
  }
  const userArea: UserArea = {
    async enter(scope) {
      user = scope;
    },
    async leave() {
      const left = opened;
      user = undefined;
      opened = undefined;
      await (await left?.catch(() => undefined))?.close();
    },
  };
  const service = async () => (await drive()).service;
  /** Any other path is answered without the client, since each file that the user opens is asked about. */
  const ownCopies = (paths: string[]) => {
    const folders = user ? Object.values(driveFolders(user.root)) : [];
    return paths.filter((path) => folders.some((folder) => path.startsWith(folder)));
  };
  const auth = async () => (await drive()).auth;

  const pipePath = deps.platform.pipePath(`drive:${deps.dataDir}`);
  const server = createDriveApiProxy({
    pipePath,
    tcp: true,
    skillToken: deps.skillToken,
    connect: drive,
    requireHost: (url) => deps.limits.requireHost(url),
    logger: deps.log,
  });
  await server.start();

  return {
    userAreas: [userArea],
    agentEnvironment: () => ({ ZARN_DRIVE_API_BASE: server.origin ?? '', ZARN_DRIVE_PIPE: pipePath }),
    notePassedOn(path) {
      if (ownCopies([path]).length === 0) return;
      service()
        .then((files) => files.notePassedOn(path))
        .catch(() => undefined);
    },
    handlers: {
      cloudFiles: {
        list: async (folderId, cursor, options) => (await service()).list(folderId, cursor, options),
        space: async () => (await service()).space(),
        download: async (input) => (await service()).download(input),
        upload: async (input) => (await service()).upload(input),
        renewAttached: async (paths, localTaskId) => {
          const copies = ownCopies(paths);
          if (copies.length === 0) return { isRenewed: false, mayBeOld: false };
          // Without a grant, the drive would show its QR code, which nobody has asked for.
          if (!(await (await drive()).hasToken())) return { isRenewed: false, mayBeOld: true };
          return (await service()).renewAttached(
            copies,
            () => localTaskId === undefined || !deps.isAtWork(localTaskId),
          );
        },
        hasLocalChanges: async (path) => ownCopies([path]).length > 0 && (await service()).hasLocalChanges(path),
        takeOrphans: async () => (await service()).takeOrphans(),
        cancelUpload: async (transferId) => (await service()).cancelUpload(transferId),
        cancelDownload: async (transferId) => (await service()).cancelDownload(transferId),
        createFolder: async (input) => (await service()).createFolder(input),
        remove: async (input) => (await service()).remove(input),
        rename: async (input) => (await service()).rename(input),
        authorize: async () => (await auth()).authorize(),
        cancelAuthorize: async () => (await auth()).cancel(),
        signOut: async () => (await auth()).signOut(),
        // Every window asks at its start, which shouldn't load the client.
        getAuthorizeState: async () =>
          readCloudDriveAuthConfig() ? (await auth()).getState() : { phase: 'idle', configured: false },
      },
    },
    async dispose() {
      server.stop();
      await userArea.leave();
    },
  };
}
