/*
 * Shows the premium membership, if there is one, followed by the packages that isActivePackage
 * accepts, or a single line if there is neither. Amounts and dates come from the shared helpers,
 * and both kinds of block end up in Remaining for the main figure. The account's points travel
 * down to PackageBlock as a fallback.
 */
import type { PrivilegePackage, TamselPremiumInfo } from '#shared/account/billing';
import { isActivePackage, tamselTotalPoints } from '#shared/account/membership';
import { PrivilegeCompensationTip } from './compensation-tip.tsx';
import { formatPoints, formatTamselExpireDate, packageDateLine, packageUsage, tamselHeading } from './membership.ts';
import styles from './package-area.module.css';

interface PackageAreaProps {
  privilegeList: PrivilegePackage[];
  /** Shown for a package that doesn't state its remaining points. */
  points: number;
  /**
   * Has to be undefined, not an empty object, for an account without a premium membership: an
   * empty object is truthy and would draw a block. MembershipOverview makes that conversion.
   */
  tamsel?: TamselPremiumInfo;
}

/** The premium membership and the active packages. */
export function PackageArea({ privilegeList, points, tamsel }: PackageAreaProps) {
  const packages = privilegeList.filter(isActivePackage);
  if (!tamsel && packages.length === 0) return <p className={styles.none}>暂无生效套餐包</p>;
  return (
    <>
      {tamsel && <TamselPremiumBlock tamsel={tamsel} />}
      {packages.length > 0 && (
        <div className={styles.packages} role="group" aria-label="套餐包" tabIndex={0}>
          {packages.map((privilege, index) => (
            <PackageBlock
              key={privilege.privilegeId ?? privilege.privilegeName ?? index}
              privilege={privilege}
              points={points}
            />
          ))}
        </div>
      )}
    </>
  );
}

function TamselPremiumBlock({ tamsel }: { tamsel: TamselPremiumInfo }) {
  // Checked here because formatTamselExpireDate answers blank text with the end of the month,
  // which would then appear as a stated expiry date.
  const expireTime = tamsel.subscriptionExpireTime?.trim();
  return (
    <div className={styles.block}>
      <div className={styles.name}>
        {tamselHeading(tamsel)}
        {expireTime && <small>到期日期: {formatTamselExpireDate(expireTime)}</small>}
      </div>
      <Remaining points={tamselTotalPoints(tamsel)} />
    </div>
  );
}

function PackageBlock({ privilege, points }: { privilege: PrivilegePackage; points: number }) {
  // With a total of 1000 and 250 remaining, the text reads 750/1,000 used and 25% left, and the
  // meter stands at 25. A package that doesn't state its remainder is measured by the account's
  // points. Without a total, the usage line and the meter are left out.
  const { total, remaining, used, percent } = packageUsage(privilege, points);
  const dateLine = packageDateLine(privilege);
  // The tip needs both texts; blank ones count as missing.
  const title = privilege.compensationTitle?.trim();
  const description = privilege.compensationDescription?.trim();
  return (
    <div className={styles.block}>
      <div className={styles.name}>
        {privilege.privilegeName?.trim() || '标准包'}
        {title && description && <PrivilegeCompensationTip title={title} description={description} />}
        {dateLine && <small>{dateLine}</small>}
      </div>
      <Remaining points={remaining} />
      {total > 0 && (
        <div className={styles.usage}>
          <small>
            已使用 {formatPoints(used)}/{formatPoints(total)} 剩余 {percent}%
          </small>
          <meter className={styles.meter} min={0} max={100} value={percent} aria-label="剩余点数" />
        </div>
      )}
    </div>
  );
}

function Remaining({ points }: { points: number }) {
  return (
    <div className={styles.remaining}>
      {formatPoints(points)}
      <small>剩余点数</small>
    </div>
  );
}
