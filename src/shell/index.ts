export type { Platform, ProcessEntry, TerminalTools } from './platform.ts';
export type { AutoLaunchEntry } from './platform/auto-launch.ts';
export { createPlatform } from './platform/create.ts';
export { type InstallerLaunch, parseInstallerLaunchDiagnostic } from './platform/installer.ts';
export type { DesktopNotification, DesktopPresence, PresenceOptions } from './platform/presence.ts';
export { isForeignShare, keepChosenShares, noteChosenPath } from './platform/shares.ts';
export type { RuntimeLayout, RuntimeLayouts } from './platform/runtimes.ts';
export { type Instance, claimInstance } from './instance.ts';
export { type Shell, type ShellOptions, openShell } from './open-shell.ts';
export type { EmbeddedBrowser } from './embedded/embedded-browser.ts';
export type { GuestPage } from './embedded/guest-page.ts';
export type {
  EmbeddedPartition,
  EmbeddedRequest,
  PartitionData,
  PartitionStore,
  WindowOpenDecision,
} from './embedded/partition.ts';
export type { Bounds, Display, WindowPlacement, WindowState } from './window/bounds.ts';
export type { ShellWindow } from './window/shell-window.ts';
