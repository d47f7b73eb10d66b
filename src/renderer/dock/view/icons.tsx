/*
 * Picks the icon of a dock tab or entry: an image if the tab has an address for one, otherwise a
 * drawn icon chosen by plug-in. An image that fails to load is replaced by the drawn icon.
 */
import {
  File,
  FileSpreadsheet,
  FileText,
  Folder,
  GitCompare,
  Globe,
  LayoutGrid,
  type LucideIcon,
  Presentation,
  Terminal,
} from 'lucide-react';
import { createElement, useState } from 'react';
import { dockRegistry } from '../index.ts';

const ICONS = new Map<string, LucideIcon>([
  ['newtab', LayoutGrid],
  ['terminal', Terminal],
  ['project-files', Folder],
  ['files', File],
  ['git', GitCompare],
  ['browser', Globe],
  ['pdf', FileText],
  ['word', FileText],
  ['word-editor', FileText],
  ['excel', FileSpreadsheet],
  ['sheet-editor', FileSpreadsheet],
  ['pptx', Presentation],
  ['ppt-editor', Presentation],
]);

/**
 * Tries the icon name of the registered plug-in, then the plug-in's id, which also serves plug-ins
 * that aren't registered, and ends with a plain file.
 */
function getDockIcon(pluginId: string): LucideIcon {
  return ICONS.get(dockRegistry.getDockPlugin(pluginId)?.icon ?? '') ?? ICONS.get(pluginId) ?? File;
}

export function DockTabIcon({ pluginId, iconUrl }: { pluginId: string; iconUrl?: string }) {
  // Holds the address that failed rather than a flag, so a tab that gets another address tries to
  // load it.
  const [failedUrl, setFailedUrl] = useState<string>();
  if (!iconUrl || iconUrl === failedUrl) return createElement(getDockIcon(pluginId));
  return (
    <img
      src={iconUrl}
      alt=""
      width={16}
      height={16}
      referrerPolicy="no-referrer"
      onError={() => setFailedUrl(iconUrl)}
    />
  );
}
