import { PanelRightOpen } from 'lucide-react';
import { IconButton } from '../../ui/icon-button.tsx';
import { useDockStore } from '../index.ts';

/** Shown while the dock is collapsed; the dock itself has the opposite button. */
export function DockToggle() {
  const collapsed = useDockStore((state) => state.collapsed);
  const setCollapsed = useDockStore((state) => state.setCollapsed);
  return collapsed && <IconButton icon={PanelRightOpen} label="展开工作区" onClick={() => setCollapsed(false)} />;
}
