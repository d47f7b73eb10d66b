import type { ExpertPlan, ExpertPlanDisplay } from '#shared/skills/expert-plans';
import { useLocalAvatars } from '../../experts/use-local-avatars.ts';
import { MemberAvatarImg } from '../team/member-avatar.tsx';
import styles from './hitl-card.module.css';

interface ExpertPlanDetailsProps {
  display: ExpertPlanDisplay;
  /** Undefined if the agent found no experts. */
  members?: ExpertPlan['members'];
}

export function ExpertPlanDetails({ display: { description, candidateHint }, members }: ExpertPlanDetailsProps) {
  return (
    <div className={styles.details}>
      {description && <p className={styles.target}>{description}</p>}
      {members && <ExpertConfirmationMembers members={members} />}
      {candidateHint && <p className={styles.note}>{candidateHint}</p>}
    </div>
  );
}

function ExpertConfirmationMembers({ members }: Pick<ExpertPlan, 'members'>) {
  const avatars = useLocalAvatars(members);
  return (
    <ul className={styles.members} aria-label="本次专家分工" data-testid="dynamic-expert-plan-members">
      {members.map(({ id, name, summary }) => (
        <li key={id}>
          <MemberAvatarImg memberId={id} name={name} avatar={avatars[id]} />
          <span className={styles.label}>{name}</span>
          <span className={styles.description} title={summary}>
            {summary}
          </span>
        </li>
      ))}
    </ul>
  );
}
