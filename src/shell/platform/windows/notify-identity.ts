import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { win32 } from 'node:path';
import type { PresenceOptions } from '../presence.ts';
import { runTool } from '../run-tool.ts';
import { ensureBrandIco } from './brand-icon.ts';
import { quoteArguments, withoutConsole } from './command-line.ts';
import { encodedPowershellArgs, psLiteral } from './powershell.ts';
import { runRegistryTool } from './registry.ts';

export interface IdentityShortcut {
  shortcutPath: string;
  /** A program and its arguments. */
  launch: string[];
  aumid: string;
  displayName: string;
  iconPath: string;
  toastClsid: string;
}

const STAMP_TIMEOUT_MS = 20_000;
const CLASSES = 'HKCU\\SOFTWARE\\Classes';

/**
 * Registers the application in the Start menu and the registry. Windows needs both to show its name and icon on
 * notifications and to deliver clicks. Never rejects.
 */
export async function ensureWindowsNotifyIdentity(
  { name, appId, activatorId, iconPath, dataDir, launch }: Omit<PresenceOptions, 'log'>,
  appDataDir: string,
): Promise<{ ok: boolean; shortcutPath: string }> {
  const shortcutPath = win32.join(appDataDir, 'Microsoft\\Windows\\Start Menu\\Programs', `${name}.lnk`);
  const icon = (await ensureBrandIco(iconPath, dataDir)) ?? launch[0]!;
  const steps = await Promise.all([
    stampShortcutIdentity({
      shortcutPath,
      launch: withoutConsole(launch),
      aumid: appId,
      displayName: name,
      iconPath: icon,
      toastClsid: activatorId,
    }),
    registerAumidDisplay(name, appId, iconPath),
    registerToastActivatorLocalServer(activatorId, quoteArguments(withoutConsole(launch))),
  ]);
  return { ok: steps.every(Boolean) && existsSync(shortcutPath), shortcutPath };
}

async function stampShortcutIdentity(shortcut: IdentityShortcut): Promise<boolean> {
  // Virus scanners distrust a program that rewrites shortcuts at each start.
  if (await hasIdentity(shortcut)) return true;
  const args = encodedPowershellArgs(buildLnkIdentityScript(shortcut));
  return succeeds(runTool('powershell.exe', args, { timeoutMs: STAMP_TIMEOUT_MS }));
}

/** Whether the shortcut already is as wanted. Its file contains all texts in UTF-16. */
export async function hasIdentity(shortcut: IdentityShortcut): Promise<boolean> {
  const { shortcutPath, launch, aumid, displayName, iconPath, toastClsid } = shortcut;
  const file = await readFile(shortcutPath).catch(() => Buffer.alloc(0));
  const texts = [quoteArguments(launch.slice(1)), aumid, displayName, iconPath, toastClsid];
  return texts.every((text) => file.includes(Buffer.from(text, 'utf16le')));
}

async function registerAumidDisplay(displayName: string, aumid: string, iconUri: string): Promise<boolean> {
  const key = `${CLASSES}\\AppUserModelId\\${aumid}`;
  return (
    (await succeeds(runRegistryTool(['add', key, '/v', 'DisplayName', '/t', 'REG_SZ', '/d', displayName, '/f']))) &&
    succeeds(runRegistryTool(['add', key, '/v', 'IconUri', '/t', 'REG_SZ', '/d', iconUri, '/f']))
  );
}

/** Registers the command that Windows runs when a notification is clicked after the application has exited. */
async function registerToastActivatorLocalServer(clsid: string, command: string): Promise<boolean> {
  const key = `${CLASSES}\\CLSID\\${clsid}\\LocalServer32`;
  return succeeds(runRegistryTool(['add', key, '/ve', '/t', 'REG_SZ', '/d', command, '/f']));
}

function succeeds(run: Promise<{ code: number }>): Promise<boolean> {
  return run.then(
    ({ code }) => code === 0,
    () => false,
  );
}

const APP_MODEL = '9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3';
const SUMMARY = 'F29F85E0-4FF9-1068-AB91-08002B27B3D9';

/** Overwrites an existing shortcut in place, so that it stays pinned. */
export function buildLnkIdentityScript(shortcut: IdentityShortcut): string {
  const { shortcutPath, launch, aumid, displayName, iconPath, toastClsid } = shortcut;
  const [program = '', ...args] = launch;
  const properties: [format: string, id: number, value: string][] = [
    [APP_MODEL, 5, aumid],
    [APP_MODEL, 4, displayName],
    [APP_MODEL, 3, `${iconPath},0`],
    [APP_MODEL, 26, toastClsid],
    [SUMMARY, 2, displayName],
  ];
  return `
$ErrorActionPreference='Stop'
Add-Type -TypeDefinition @'
${LINK_TYPES}
'@
$null=New-Item -ItemType Directory -Force -Path ${psLiteral(win32.dirname(shortcutPath))}
$link=New-Object IdentityLink
$link.Point(${[program, quoteArguments(args), win32.dirname(program), displayName].map(psLiteral).join(',')})
$link.SetIcon(${psLiteral(iconPath)})
${properties.map(([format, id, value]) => `$link.SetProperty('${format}',${id},${psLiteral(value)})`).join('\n')}
$link.Save(${psLiteral(shortcutPath)})`.trim();
}

const LINK_TYPES = `
using System;
using System.Runtime.InteropServices;
using System.Runtime.InteropServices.ComTypes;

[ComImport, Guid("00021401-0000-0000-C000-000000000046")]
public class ShellLink { }

// Methods must be in vtable order. The numbered ones are unused placeholders.
[ComImport, Guid("000214F9-0000-0000-C000-000000000046"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IShellLink {
  void _0(); void _1(); void _2(); void _3();
  void SetDescription([MarshalAs(UnmanagedType.LPWStr)] string text);
  void _5();
  void SetWorkingDirectory([MarshalAs(UnmanagedType.LPWStr)] string path);
  void _7();
  void SetArguments([MarshalAs(UnmanagedType.LPWStr)] string text);
  void _9(); void _10(); void _11(); void _12(); void _13();
  void SetIconLocation([MarshalAs(UnmanagedType.LPWStr)] string path, int index);
  void _15(); void _16();
  void SetPath([MarshalAs(UnmanagedType.LPWStr)] string path);
}

[StructLayout(LayoutKind.Sequential, Pack = 4)]
public struct PropertyKey { public Guid Format; public int Id; }

[StructLayout(LayoutKind.Sequential)]
public struct PropertyValue { public short Type; public short A; public short B; public short C; public IntPtr Text; public IntPtr D; }

[ComImport, Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IPropertyStore {
  void _0(); void _1(); void _2();
  [PreserveSig] int SetValue(ref PropertyKey key, ref PropertyValue value);
  void Commit();
}

public class IdentityLink {
  readonly object link = new ShellLink();

  public void Point(string program, string arguments, string folder, string description) {
    var target = (IShellLink)link;
    target.SetPath(program);
    target.SetArguments(arguments);
    target.SetWorkingDirectory(folder);
    target.SetDescription(description);
  }

  public void SetIcon(string path) { ((IShellLink)link).SetIconLocation(path, 0); }

  public void SetProperty(string format, int id, string text) {
    if (text == "") return;
    var key = new PropertyKey { Format = new Guid(format), Id = id };
    var value = new PropertyValue { Type = 8, Text = Marshal.StringToBSTR(text) };
    var result = ((IPropertyStore)link).SetValue(ref key, ref value);
    Marshal.FreeBSTR(value.Text);
    if (result < 0) throw new Exception("SetValue pid=" + id + " hr=0x" + result.ToString("X8"));
  }

  public void Save(string path) {
    ((IPropertyStore)link).Commit();
    ((IPersistFile)link).Save(path, true);
  }
}`.trim();
