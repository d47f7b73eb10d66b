/*
 * Renders the detail dialog of a market skill and the question asked before an uninstall. The
 * dialog keeps no state of its own: the caller passes the market item, the installed record if
 * there is one, and the current busy, error and dependency state, and gets the user's choices back
 * through callbacks. The presence of the record decides whether the dialog offers removal and a
 * trial or an installation. The confirmation is a separate component, which the caller can pass in
 * as a child.
 */
import { Fragment, type ReactNode } from 'react';
import type { MarketSkill } from '#shared/skills/market';
import type { SkillDepsState, SkillRecord } from '#shared/skills/skills';
import { ORVASH_PAGE, useOverlayPage } from '../analytics/index.ts';
import { Button } from '../ui/button.tsx';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { DetailModal, ExamplePrompts } from '../ui/page/catalog.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { INSTALLED_UNKNOWN, canInstallItem, headingOf, usageLabel } from './market-items.ts';
import { DEPENDENCIES_FAILED } from './skill-dependencies.tsx';
import { SkillCardIcon } from './skill-icon.tsx';
import styles from './market.module.css';

interface SkillDetailModalProps {
  skill: MarketSkill;
  /** Undefined if the skill isn't installed. */
  record?: SkillRecord;
  busy: boolean;
  /**
   * Undefined counts as false, so the install button stays disabled unless the caller allows it.
   */
  canInstall?: boolean;
  /**
   * Takes precedence over the message about failed dependencies, as the dialog has one place for
   * an error.
   */
  error?: string;
  dependencies?: SkillDepsState['status'];
  onInstall?(): void;
  onRemove(): void;
  /** Receives the example, if the user chose one. */
  onTry(example?: string): void;
  onClose(): void;
  /** Dialogs that open on top. Only as children do they take Escape and outside clicks for themselves. */
  children: ReactNode;
}

export function SkillDetailModal(props: SkillDetailModalProps) {
  const { skill, record, busy, canInstall, error, dependencies, onInstall, onRemove, onTry, onClose, children } = props;
  const { name, icon, author, sources, installCount, description, introduction, exampleImage, examples = [] } = skill;
  useOverlayPage(ORVASH_PAGE.skillDetail);
  // The author wins over the name of the first source. Empty parts are dropped before the join, so
  // no stray dot appears if one is missing.
  const meta = [author ?? sources?.[0]?.name, usageLabel(installCount)].filter(Boolean).join(' · ');
  const isBuiltin = record?.source === 'builtin';
  // The trial button calls onTry without an argument, since the click event would otherwise arrive
  // as the example. The install button explains itself with INSTALLED_UNKNOWN only if the item
  // could be installed but canInstall is false; an item that can't be installed says so in its
  // label.
  const actions = record ? (
    <>
      <Button disabled={busy || isBuiltin} title={isBuiltin ? '内置技能不可卸载' : undefined} onClick={onRemove}>
        卸载
      </Button>
      <Button kind="primary" onClick={() => onTry()}>
        试一试
      </Button>
    </>
  ) : (
    <Button
      kind="primary"
      title={canInstall || !canInstallItem(skill) ? undefined : INSTALLED_UNKNOWN}
      disabled={busy || !canInstall}
      onClick={onInstall}
    >
      {busy && <Spinner />}
      {canInstallItem(skill) ? '安装' : '该技能暂未提供安装包'}
    </Button>
  );
  return (
    <DetailModal
      icon={<SkillCardIcon name={name} icon={icon} size={48} />}
      title={name}
      meta={
        <>
          {meta} {record && <span className={styles.installed}>已安装</span>}
        </>
      }
      actions={actions}
      error={error || (dependencies === 'failed' ? DEPENDENCIES_FAILED : undefined)}
      onClose={onClose}
    >
      <p>{description || '暂无技能描述'}</p>
      {introduction && (
        <div className={styles.introduction} role="group" aria-label="技能介绍" tabIndex={0}>
          {renderIntroduction(introduction)}
        </div>
      )}
      {exampleImage && (
        <img className={styles.picture} src={exampleImage} alt="效果示例" referrerPolicy="no-referrer" />
      )}
      <ExamplePrompts prompts={examples.map((example) => example.name)} onChoose={onTry} />
      {children}
    </DetailModal>
  );
}

/**
 * Keeps the line breaks of plain text and sets headings in bold. The slice relies on headingOf
 * returning the start of the line: a heading of 4 characters leaves the text from index 4, and an
 * empty one leaves the whole line.
 */
function renderIntroduction(text: string): ReactNode {
  return text.split('\n').map((line, index) => {
    const heading = headingOf(line);
    return (
      <Fragment key={index}>
        {index > 0 && <br />}
        {heading && <strong>{heading}</strong>}
        {line.slice(heading.length)}
      </Fragment>
    );
  });
}

export const CONNECTOR_INSTRUCTIONS_NOTE =
  '没有使用说明，助手可能不会用连接器。要恢复，请在连接器页面解绑，再重新连接。';

/** What the question says about one skill or several. */
export function uninstallText(skills: string): string {
  // The names go into the sentence as they are, so the caller adds the quotation marks and joins
  // several names itself.
  return `卸载后，助手不能再使用${skills}。你自己的或改过的技能，可到回收站还原。`;
}

export function UninstallConfirmModal({
  text,
  onCancel,
  onConfirm,
}: {
  text: string;
  onCancel(): void;
  onConfirm(): void;
}) {
  return (
    <ConfirmModal title="卸载技能" desc={text} confirmText="确认卸载" danger onClose={onCancel} onConfirm={onConfirm} />
  );
}
