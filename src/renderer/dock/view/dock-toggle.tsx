import { PanelRightClose, PanelRightOpen } from 'lucide-react';
import { IconButton } from '../../ui/icon-button.tsx';
import { useDockStore } from '../index.ts';

/**
 * Whether a key has pressed `DockToggle`, which disappears with the focus. Kept here because the dock's view may still have
 * to be loaded then.
 */
let isOpening = false;

/** Shown while the dock is collapsed. Takes the focus from the dock, which can't keep it. */
export function DockToggle() {
  const collapsed = useDockStore((state) => state.collapsed);
  const setCollapsed = useDockStore((state) => state.setCollapsed);
  if (!collapsed) return null;
  return (
    <IconButton
      icon={PanelRightOpen}
      label="展开工作区"
      autoFocus={!!document.activeElement?.closest('[data-testid="workspace-dock"]')}
      onClick={({ detail }) => {
        // After a click, the user goes on with the message.
        isOpening = detail === 0;
        setCollapsed(false);
      }}
    />
  );
}

/** The opposite button, shown while the dock is open. */
export function CollapseButton({ onClick }: { onClick(): void }) {
  return (
    <IconButton
      icon={PanelRightClose}
      label="收起工作区"
      autoFocus={isOpening}
      onFocus={() => (isOpening = false)}
      onClick={onClick}
    />
  );
}
