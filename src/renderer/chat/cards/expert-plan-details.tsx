import type { ExpertPlan, ExpertPlanDisplay } from '#shared/skills/expert-plans';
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
      {members && (
        <ul className={styles.members} data-testid="dynamic-expert-plan-members">
          {members.map(({ id, name, summary, avatar }) => (
            <li key={id}>
              <MemberAvatarImg memberId={name} name={name} avatar={avatar} />
              <span className={styles.label}>{name}</span>
              <span className={styles.description} title={summary}>
                {summary}
              </span>
            </li>
          ))}
        </ul>
      )}
      {candidateHint && <p className={styles.note}>{candidateHint}</p>}
    </div>
  );
}
