/*
 * Shows the tabs that suit the current selection and renders the panel of the open one. The
 * element types decide the tabs, and the panel receives the selected elements. The fields are
 * keyed by the selected ids, so a new selection mounts them afresh.
 */
import { useState } from 'react';
import { PageTabs } from '../../../ui/page/page-tabs.tsx';
import { useEditorState, useSlide } from '../view/context.ts';
import { AnimationPanel } from './animation-panel.tsx';
import { Fields } from './fields.tsx';
import { PositionPanel } from './position-panel.tsx';
import { SlidePanel } from './slide-panel.tsx';
import { StylePanel, SymbolPanel } from './style-panel.tsx';
import styles from './panels.module.css';

const PANELS = { 样式: StylePanel, 符号: SymbolPanel, 位置: PositionPanel, 动画: AnimationPanel, 切换: SlidePanel };
type Tab = keyof typeof PANELS;

function tabsFor(types: string[]): Tab[] {
  if (types.length === 0) return ['切换', '动画'];
  if (types.length > 1) return ['样式', '位置'];
  return types[0] === 'text' ? ['样式', '符号', '位置', '动画'] : ['样式', '位置', '动画'];
}

export function SidePanel() {
  const selectedIds = useEditorState((state) => state.selectedIds);
  const selection = useSlide().elements.filter(({ id }) => selectedIds.includes(id));
  const tabs = tabsFor(selection.map(({ type }) => type));
  const [tab, setTab] = useState<Tab>('切换');
  // Going from a text to a shape removes 符号, so the tab falls back to 样式. React renders again with
  // the new state, and the next line already picks a valid panel for this pass.
  if (!tabs.includes(tab)) setTab(tabs[0]!);
  const Panel = PANELS[tabs.includes(tab) ? tab : tabs[0]!];
  return (
    <div className={styles.panel} data-testid="slide-panel">
      <PageTabs<Tab> label="属性" tabs={tabs.map((id) => ({ id, label: id }))} value={tab} onChange={setTab}>
        <Fields key={selectedIds.join()}>
          <Panel selection={selection} />
        </Fields>
      </PageTabs>
    </div>
  );
}
