/*
 * Renders the page of a new tab: buttons for the plug-ins that offer an entry, and below them the
 * files that the conversation has produced. The plug-ins come from the registry in the order of
 * registration and are sorted here. Clicks go back to the host through `ctx`, which opens the
 * plug-in or the preview.
 */
import { useEffect } from 'react';
import { ArtifactList } from '../../artifacts/artifact-list.tsx';
import { dedupeDockArtifacts } from '../../artifacts/artifacts.ts';
import { useAppStore } from '../../store/index.ts';
import { dockRegistry } from '../index.ts';
import type { DockPaneContext } from '../pane.ts';
import type { DockPluginManifest } from '../plugins/registry.ts';
import { evaluateDockGate } from './gate.ts';
import { DockTabIcon } from './icons.tsx';
import styles from './new-tab-pane.module.css';

/**
 * These come first, in this order. Other plug-ins follow in the order of registration.
 */
const ENTRY_ORDER = ['project-files', 'browser', 'git', 'terminal'];

export function NewTabPane({ ctx }: { ctx: DockPaneContext }) {
  const { conversationId, hostPath } = ctx;
  const listed = dockRegistry.listEntryPlugins();
  // `project-files` ranks 0 and `terminal` 3, while an unlisted plug-in at position 5 ranks 105.
  // The offset of 100 keeps unlisted ones behind the fixed entries.
  const rank = (plugin: DockPluginManifest) =>
    ENTRY_ORDER.includes(plugin.id) ? ENTRY_ORDER.indexOf(plugin.id) : 100 + listed.indexOf(plugin);
  const plugins = listed.toSorted((a, b) => rank(a) - rank(b));
  const artifacts = dedupeDockArtifacts(ctx.artifacts);

  // Runs again when the page is given another conversation, and does nothing without one.
  useEffect(() => {
    // The page lists the files of all turns.
    if (conversationId) void useAppStore.getState().ensureFullConversationMessages(conversationId);
  }, [conversationId]);

  return (
    <div className={styles.page} data-testid="dock-new-tab">
      <h2>工具</h2>
      {plugins.length === 0 && <p className={styles.empty}>暂无可打开的功能</p>}
      <div className={styles.options}>
        {plugins.map((plugin) => (
          <EntryOption key={plugin.id} plugin={plugin} ctx={ctx} />
        ))}
      </div>
      <h2>任务产物</h2>
      {artifacts.length === 0 && <p className={styles.empty}>暂无</p>}
      <ArtifactList
        artifacts={artifacts}
        hostPath={hostPath}
        conversationId={conversationId}
        onOpen={ctx.openPreview}
      />
    </div>
  );
}

/**
 * A gated entry is marked with `aria-disabled` rather than `disabled`, so it can still take the
 * focus and show its reason. A click still calls `openEntry`.
 */
function EntryOption({ plugin, ctx }: { plugin: DockPluginManifest; ctx: DockPaneContext }) {
  const hint = evaluateDockGate(plugin.id, ctx);
  const label = plugin.viewLabel ?? plugin.title;
  return (
    <button
      type="button"
      className={styles.option}
      title={hint ?? label}
      aria-disabled={hint !== undefined}
      onClick={() => ctx.openEntry(plugin.id)}
    >
      <DockTabIcon pluginId={plugin.id} />
      <span>
        {label}
        {hint && <small>{hint}</small>}
      </span>
    </button>
  );
}
