/*
 * Lists the installed skills and lets the user switch, try, inspect and uninstall them, singly or
 * in batch. The list, the busy ids and the errors come from the shared hook, while the page itself
 * holds what is open: the batch selection, the detail dialog, the uninstall target and the banner
 * message. Actions go through the hook's `run` or `uninstall`, whose results decide whether the
 * page rolls back, reports or closes a dialog. Titles and icons are taken from the market's page
 * where a skill can be found there, otherwise from the record.
 */
import { ChevronLeft, PackageOpen, SquareCheck } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import type { MarketSkill } from '#shared/skills/market';
import type { SkillRecord } from '#shared/skills/skills';
import { ORVASH_PAGE, reportClick } from '../analytics/index.ts';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { CardGrid } from '../ui/page/card-grid.tsx';
import { LoadingCards, PageBanner } from '../ui/page/catalog.tsx';
import { PageFrame } from '../ui/page/page-frame.tsx';
import { EmptyState, FailedState } from '../ui/page/page-state.tsx';
import { BatchBar } from './batch-bar.tsx';
import { InstalledCard } from './installed-card.tsx';
import { LocalInstallMenu } from './local-install-menu.tsx';
import { firstExampleName } from './market-items.ts';
import { buildMarketItemIndex, skillDisplayOf, skillIconOf, skillKey } from './market-snapshot.ts';
import { useSkillMarketStore } from './market-store.ts';
import { useDependencyStatus } from './skill-dependencies.tsx';
import {
  CONNECTOR_INSTRUCTIONS_NOTE,
  SkillDetailModal,
  UninstallConfirmModal,
  uninstallText,
} from './skill-detail-modal.tsx';
import { openSkillConversation, useInstalledSkills } from './use-installed-skills.ts';

export function InstalledSkillsPage() {
  const installed = useInstalledSkills();
  const { installedSkills, setInstalled, isLoaded, hasFailed, busyIds, actionErrors } = installed;
  const displayOf = useSkillDisplay();
  const dependenciesOf = useDependencyStatus();
  const updates = useBridgeValue(zarn.skills.getUpdateState, zarn.skills.onUpdateStateChanged);
  /** Defined in batch mode. */
  const [selectedIds, setSelectedIds] = useState<string[]>();
  // Shared by the local install menu and the batch bar, so a message from one replaces the
  // other's; an empty text hides the banner.
  const [message, showMessage] = useState('');
  // Holds the record as it was when the dialog opened. List changes make new objects and don't
  // reach it, and the dialog can stay open until it is closed explicitly.
  const [detailSkill, setDetailSkill] = useState<SkillRecord>();
  const [removeTarget, setRemoveTarget] = useState<SkillRecord>();
  const navigate = useNavigate();

  function report(aid: string, skill: SkillRecord): void {
    // Gives -1 for a skill that has left the list; the position is then omitted from the report,
    // while 0, the first card, is still sent.
    const index = installedSkills.findIndex(({ id }) => id === skill.id);
    const fields = { aid, text: displayOf(skill).name, cid: skill.id, ext_info: skill.description };
    reportClick(ORVASH_PAGE.mySkills, { ...fields, ...(index >= 0 && { pos: index }) });
  }

  async function toggleSkill(skill: SkillRecord): Promise<void> {
    // This must come before the first `show`. For a busy item `run` resolves to false, and the
    // code below would then take that for a failure and write the old value over the running
    // action's.
    if (installed.isBusy(skill.id)) return;
    const enabled = !skill.enabled;
    // Changes the one skill within the current list, not the list of this render, so other changes
    // made during the wait survive.
    const show = (isOn: boolean) =>
      setInstalled((all) => all.map((each) => (each.id === skill.id ? { ...each, enabled: isOn } : each)));
    // The switch moves at once, before the agent has answered.
    show(enabled);
    const isSaved = await installed.run(
      skill.id,
      () => zarn.skills.setEnabled(skill.id, enabled),
      '设置失败，请稍后重试',
    );
    // On failure this puts the old value back. On success it isn't redundant: a reload that began
    // after the first `show` may have read the list before the save, and writing the value again
    // corrects that or makes a reload still in progress read anew.
    show(isSaved ? enabled : !enabled);
    if (!isSaved) return;
    // Reported after a successful save, unlike an uninstall, which is reported when it is
    // confirmed.
    report(enabled ? 'auto_on' : 'auto_close', skill);
    if (!enabled) showToast(`「${displayOf(skill).name}」已关闭自动触发`, 3000);
  }

  async function uninstallSkill(skill: SkillRecord): Promise<void> {
    // Comes before the removal, while the skill still has a position in the list.
    report('del_skill', skill);
    // The confirmation closes at once, but the detail dialog stays until the skill is gone, so a
    // failure can be shown in it.
    setRemoveTarget(undefined);
    if (await installed.uninstall(skill, skill.id)) setDetailSkill(undefined);
  }

  // The default also applies when the detail dialog passes undefined, so the first named example
  // is used then. The conversation gets the record's own name, not the displayed title.
  function trySkill(skill: SkillRecord, example = firstExampleName(displayOf(skill))): void {
    reportClick(ORVASH_PAGE.skillDetail, { aid: 'try', text: skill.name, cid: skill.id, ext_info: example ?? '' });
    openSkillConversation(navigate, skill.name, example);
  }

  // Removes the id if it is there and appends it otherwise: toggling "a" in ["a", "b"] leaves
  // ["b"], and toggling it again gives ["b", "a"].
  const toggleSelection = (id: string) =>
    setSelectedIds((ids = []) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]));
  const toMarket = () => void navigate('/skills');
  // Built once and placed in one of two spots below: inside the detail dialog if that is open,
  // else directly on the page.
  const removeDialog = removeTarget && (
    <UninstallConfirmModal
      text={
        removeTarget.connectorId
          ? `只会卸载「${displayOf(removeTarget).name}」的使用说明，连接器会保留。${CONNECTOR_INSTRUCTIONS_NOTE}`
          : uninstallText(`「${displayOf(removeTarget).name}」`)
      }
      onCancel={() => setRemoveTarget(undefined)}
      onConfirm={() => void uninstallSkill(removeTarget)}
    />
  );

  return (
    <PageFrame
      title="已安装的技能"
      before={<IconButton icon={ChevronLeft} label="返回技能市场" onClick={toMarket} />}
      lead="开启的技能，助手会在合适的时候自己使用。"
      data-testid="installed-skills-page"
      actions={
        <>
          <LocalInstallMenu onInstalled={installed.reload} showMessage={showMessage} />
          <Button onClick={() => setSelectedIds(selectedIds ? undefined : [])}>
            <SquareCheck />
            {selectedIds ? '完成' : '批量管理'}
          </Button>
        </>
      }
    >
      {selectedIds && (
        <BatchBar installed={installed} selectedIds={selectedIds} onSelect={setSelectedIds} showMessage={showMessage} />
      )}
      {message && <PageBanner text={message} />}
      {!isLoaded && <LoadingCards label="已安装技能加载中" count={3} />}
      {hasFailed && installedSkills.length === 0 && (
        <FailedState text="技能列表读取失败，请重试" onRetry={() => void installed.reload()} />
      )}
      {isLoaded && !hasFailed && installedSkills.length === 0 && (
        <EmptyState icon={PackageOpen} text="还没有安装技能" action={<Button onClick={toMarket}>去技能市场</Button>} />
      )}
      <CardGrid label="已安装的技能" items={installedSkills} keyOf={({ id }) => id}>
        {(skill) => (
          <InstalledCard
            skill={skill}
            display={displayOf(skill)}
            busy={busyIds.has(skill.id)}
            error={actionErrors.get(skill.id)}
            dependencies={dependenciesOf(skill)}
            isAdapted={updates?.adapted.includes(skill.id)}
            isSelected={selectedIds?.includes(skill.id)}
            onSelect={() => toggleSelection(skill.id)}
            onToggle={() => void toggleSkill(skill)}
            onRemove={() => setRemoveTarget(skill)}
            onOpen={() => setDetailSkill(skill)}
          />
        )}
      </CardGrid>
      {detailSkill ? (
        <SkillDetailModal
          skill={displayOf(detailSkill)}
          record={detailSkill}
          busy={busyIds.has(detailSkill.id)}
          error={actionErrors.get(detailSkill.id)}
          dependencies={dependenciesOf(detailSkill)}
          onRemove={() => setRemoveTarget(detailSkill)}
          onTry={(example) => trySkill(detailSkill, example)}
          onClose={() => setDetailSkill(undefined)}
        >
          {removeDialog}
        </SkillDetailModal>
      ) : (
        removeDialog
      )}
    </PageFrame>
  );
}

/** Presents a market skill as the market does. The user's own skill keeps its own title, whatever its name. */
function useSkillDisplay(): (skill: SkillRecord) => MarketSkill {
  const page = useSkillMarketStore((state) => state.page);
  // Rebuilt when the market's page changes, so the lookup for each card doesn't have to search the
  // columns.
  const index = useMemo(() => buildMarketItemIndex(page), [page]);
  useEffect(() => {
    // Reads the store without subscribing, and loads the market if the user came here before it
    // was loaded.
    const { loaded, refresh } = useSkillMarketStore.getState();
    if (!loaded) void refresh();
  }, []);
  return (skill) => {
    const { id, name, description, source } = skill;
    // A local skill skips the lookup, since its id may equal that of an unrelated market skill.
    const listed = source === 'local' ? undefined : index.get(skillKey(id));
    const icon = skillIconOf(skill);
    // Covers local skills, ones the market doesn't list, and the time before its page is there.
    // The id doubles as the slug, and the category stays empty.
    return listed ?? { id, slug: id, name: skillDisplayOf(name), description, icon, category: '' };
  };
}
