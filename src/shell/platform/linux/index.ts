/*
 * Assembles the Linux platform from the modules beside it. The folders are determined once, at
 * creation, and then shared by the functions for secrets, trash, auto-launch and the fallback
 * machine ID. The closures bind those folders, the data root or the environment, so that callers
 * pass none of them.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { posix } from 'node:path';
import type { Platform } from '../../platform.ts';
import { splitCertificates } from '../certificates.ts';
import { unpackWith } from '../unpack.ts';
import { webAddress } from '../web-address.ts';
import { createAutoLaunch } from './auto-launch.ts';
import { openWithDesktop, selectDirectory, selectFiles, showError, writeClipboardText } from './desktop.ts';
import { findFolders, socketPath } from './folders.ts';
import { launchInstaller } from './installer.ts';
import { openPresence } from './presence.ts';
import { hasProcessChildren, isAlive, killTree, listProcesses } from './processes.ts';
import { proxyFromEnvironment } from './proxy.ts';
import { LINUX_RUNTIMES } from './runtimes.ts';
import { seal, readOrCreate, unseal } from './sealing.ts';
import { preventSleep } from './sleep.ts';
import { moveToTrash } from './trash.ts';
import { activateWindow } from './windows.ts';

/**
 * Alternatives, not parts: `readFirst` stops at the first one with content, so bundles are never
 * merged.
 */
const CERTIFICATE_BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];

export function createLinuxPlatform(root: string | undefined, env: NodeJS.ProcessEnv): Platform {
  const folders = findFolders(root, env);
  return {
    kind: 'linux',
    path: posix,
    appDataDir: folders.appData,
    documentsDir: () => folders.documents,
    executable: (name) => name,
    // Creates the socket's folder as a side effect, and throws if that folder belongs to or is
    // open to other users.
    pipePath: (key) => socketPath(key, root, env),

    childrenLeadGroups: true,
    killTree,
    listProcesses,
    isAlive,
    terminal: {
      resolveWorkspaceShell: () => ({ program: env.SHELL || '/bin/sh', args: [] }),
      readStoredPath: () => '',
      wellKnownToolDirs: [],
      aliases: {},
      variables: {},
      hasProcessChildren,
    },
    holdsWorkingFolders: false,

    runtimes: LINUX_RUNTIMES,
    unpack: unpackWith('tar'),
    preventSleep,

    protect: async (plain) => seal(folders.keys, plain),
    unprotect: async (sealed) => unseal(folders.keys, sealed),

    machineId: async () =>
      (await readFirst(['/etc/machine-id', '/var/lib/dbus/machine-id'])) ??
      readOrCreate(folders.keys, 'machine-id', () => Buffer.from(randomUUID())).toString(),
    systemModel: async () => '',
    // SSL_CERT_FILE replaces the list of bundles. If it names a missing or empty file, the result
    // is an empty array, without a fallback to the system's bundle.
    systemCertificates: async () =>
      splitCertificates((await readFirst(env.SSL_CERT_FILE ? [env.SSL_CERT_FILE] : CERTIFICATE_BUNDLES)) ?? ''),
    systemProxy: async (url) => proxyFromEnvironment(url, env),
    // With `||`, an empty lowercase variable still lets the uppercase one apply.
    systemNoProxy: () => env.no_proxy || env.NO_PROXY || '',

    launchInstaller,
    autoLaunch: createAutoLaunch(folders.appData, env),
    openPresence,
    showError,
    activateWindow,
    windowClass: 'PelvoDevu',
    // The highest ones. Some window managers move a window that doesn't fit until its title bar is out of sight.
    titleBarHeight: 40,
    openPath: openWithDesktop,
    // Opens the containing folder without selecting the item: `/a/b.txt` opens `/a`.
    showInFolder: (path) => openWithDesktop(posix.dirname(path)),
    trash: (path) => moveToTrash(folders.trash, path),
    // Being async turns an exception from `webAddress` into a rejection, so callers have a single
    // way to handle failure.
    openExternal: async (url) => openWithDesktop(webAddress(url)),
    selectDirectory,
    selectFiles,
    listDrives: async () => ['/'],
    writeClipboardText,
  };
}

/** Returns the content of the first file that exists and isn't empty. */
async function readFirst(paths: string[]): Promise<string | undefined> {
  for (const path of paths) {
    // An unreadable file counts as an empty one, so the search goes on with the next path.
    const text = await readFile(path, 'utf8').catch(() => '');
    if (text.trim()) return text.trim();
  }
  return undefined;
}
