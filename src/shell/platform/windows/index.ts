import { readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { win32 } from 'node:path';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '../../platform.ts';
import { pemCertificate } from '../certificates.ts';
import { channelName } from '../channel-name.ts';
import { unpackWith } from '../unpack.ts';
import { webAddress } from '../web-address.ts';
import { autoLaunch } from './auto-launch.ts';
import { runElevated, windowHandle } from './desktop-control.ts';
import { listDrives, openPath, openWithDesktop, showInFolder } from './desktop.ts';
import { openFileDialog } from './file-dialogs.ts';
import { launchInstaller } from './installer.ts';
import { trustedRoots } from './native/certificates.ts';
import { shareForeground } from './native/foreground.ts';
import { preventSleep } from './native/power.ts';
import { startProxyLogin } from './native/proxy-login.ts';
import { readText, registry } from './native/registry.ts';
import { protect, unprotect } from './native/sealing.ts';
import { NO_PRESENCE, openPresence } from './presence.ts';
import { isAlive, killTree, listProcesses, reapSoftdeleteHolders } from './processes.ts';
import { systemNoProxy, systemProxy } from './proxy.ts';
import { WINDOWS_RUNTIMES, tarProgram } from './runtimes.ts';
import { WINDOWS_SLIDE_AUTOMATION } from './slide-edit-script.ts';
import { createWindowsTerminalTools } from './terminal.ts';
import { callInThread } from './thread/call-in-thread.ts';

export function createWindowsPlatform(root: string | undefined, env: NodeJS.ProcessEnv): Platform {
  const appDataDir = root ?? env.APPDATA ?? win32.join(homedir(), 'AppData', 'Roaming');
  const localDir = env.LOCALAPPDATA ?? win32.join(homedir(), 'AppData', 'Local');
  return {
    kind: 'windows',
    path: win32,
    appDataDir,
    documentsDir: () => (root ? win32.join(root, 'Documents') : documentsFolder()),
    // Some companies copy the folder of application data at each sign-in, which a cache would slow down.
    browserCacheDir: root ? undefined : (profileDir) => win32.join(localDir, win32.relative(appDataDir, profileDir)),
    executable: (name) => `${name}.exe`,
    pipePath: (key) => `\\\\.\\pipe\\pelvodevu-${channelName(key, root)}`,

    // A detached child would open a console window.
    childrenLeadGroups: false,
    killTree,
    listProcesses,
    reapSoftdeleteHolders,
    isAlive,
    runElevated,
    windowHandle,
    terminal: createWindowsTerminalTools(env),
    holdsWorkingFolders: true,

    runtimes: WINDOWS_RUNTIMES,
    // Windows' tar can't read a name that the system's code page lacks. The relative path leaves out the user's name.
    unpack: unpackWith(tarProgram(env), win32.relative),
    slideAutomation: WINDOWS_SLIDE_AUTOMATION,
    preventSleep,

    protect,
    unprotect,
    // The registry key is shared by all data folders, so a separate folder keeps its secrets in files.
    registry: root ? undefined : registry,

    machineId: async () => {
      const id = readText('HKLM\\SOFTWARE\\Microsoft\\Cryptography', 'MachineGuid');
      if (!id) throw new Error('the registry holds no machine id');
      return id;
    },
    async systemModel() {
      const key = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\SystemInformation';
      try {
        return readText(key, 'SystemProductName') ?? '';
      } catch {
        return '';
      }
    },
    systemCertificates: async () => (await trustedRoots()).map(pemCertificate),
    systemProxy,
    systemNoProxy,
    startProxyLogin,

    launchInstaller,
    autoLaunch,
    // The tray and the notification registration belong to the Windows user, so a separate data folder leaves them alone.
    openPresence: (options) => (root ? NO_PRESENCE : openPresence(options, appDataDir)),
    showError: (...message) => callInThread('showError', ...message),
    shareForeground,
    openPath,
    showInFolder,
    // Zone 3 is the internet. Office opens such a file in Protected View.
    markFromWeb: (path) => writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n'),
    async isFromWeb(path) {
      const mark = await readFile(`${path}:Zone.Identifier`, 'latin1').catch(() => '');
      return /^\s*ZoneId\s*=\s*[34]/im.test(mark);
    },
    replaceFile: (...names) => callInThread('replaceFile', ...names),
    async trash(path) {
      if (!(await callInThread('recycle', path))) throw new ZarnError('已取消删除', 'TRASH_REFUSED');
    },
    openExternal: async (url) => openWithDesktop(webAddress(url)),
    selectDirectory: async (startPath, windowPid) =>
      (await openFileDialog({ kind: 'directory', startPath }, windowPid))[0] ?? null,
    selectFiles: (startPath, windowPid) => openFileDialog({ kind: 'files', startPath }, windowPid),
    listDrives,
    writeClipboardText: (text) => callInThread('writeClipboardText', text),
    sharePanel: 'share-panel.exe',
  };
}

/** Read from the registry because it is often redirected to a cloud drive. */
function documentsFolder(): string {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  return readText(key, 'Personal') || win32.join(homedir(), 'Documents');
}
