import { mkdir, readFile } from 'node:fs/promises';
import { win32 } from 'node:path';
import type { PresenceOptions } from '../presence.ts';
import { ensureBrandIco } from './brand-icon.ts';
import { quoteArguments, withoutConsole } from './command-line.ts';
import { guid } from './native/com.ts';
import { APP_MODEL } from './native/property-store.ts';
import { writeText } from './native/registry.ts';
import { type Shortcut, writeShortcut } from './native/shortcut.ts';

const CLASSES = 'HKCU\\SOFTWARE\\Classes';
/** The format of a file's title. */
const SUMMARY = 'F29F85E0-4FF9-1068-AB91-08002B27B3D9';

/**
 * Registers the application in the Start menu and the registry. Windows needs both to show its name and icon on
 * notifications and to deliver clicks.
 */
export async function ensureWindowsNotifyIdentity(
  { name, appId, activatorId, iconPath, dataDir, launch }: Omit<PresenceOptions, 'log'>,
  appDataDir: string,
): Promise<void> {
  const [program = '', ...args] = withoutConsole(launch);
  const appKey = `${CLASSES}\\AppUserModelId\\${appId}`;
  writeText(appKey, 'DisplayName', name);
  writeText(appKey, 'IconUri', iconPath);
  writeText(appKey, 'CustomActivator', activatorId);
  // Windows runs this command when a notification is clicked after the application has exited.
  writeText(`${CLASSES}\\CLSID\\${activatorId}\\LocalServer32`, '', quoteArguments([program, ...args]));

  const icon = (await ensureBrandIco(iconPath, dataDir)) ?? launch[0]!;
  const shortcut: Shortcut = {
    path: win32.join(appDataDir, 'Microsoft\\Windows\\Start Menu\\Programs', `${name}.lnk`),
    program,
    arguments: quoteArguments(args),
    description: name,
    iconPath: icon,
    properties: [
      [APP_MODEL, 5, appId],
      [APP_MODEL, 4, name],
      [APP_MODEL, 3, `${icon},0`],
      [APP_MODEL, 26, guid(activatorId)],
      [SUMMARY, 2, name],
    ],
  };
  // Virus scanners distrust a program that rewrites shortcuts at each start.
  if (await isUpToDate(shortcut)) return;
  await mkdir(win32.dirname(shortcut.path), { recursive: true });
  writeShortcut(shortcut);
}

/** A shortcut's file contains its texts in UTF-16, and ids as bytes. Of the program it has only the folder in this form. */
export async function isUpToDate(shortcut: Shortcut): Promise<boolean> {
  const file = await readFile(shortcut.path).catch(() => Buffer.alloc(0));
  const values = [
    win32.dirname(shortcut.program),
    shortcut.arguments,
    shortcut.description,
    shortcut.iconPath,
    ...shortcut.properties.map(([, , value]) => value),
  ];
  return values.every((value) => file.includes(typeof value === 'string' ? Buffer.from(value, 'utf16le') : value));
}
