/*
 * Draws a shield icon for the trust of a repository, with the same text as tooltip and as
 * accessible name, since the icon itself is hidden from screen readers.
 */
import { ShieldCheck, ShieldQuestionMark } from 'lucide-react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../repositories.module.css'

/** Whether Orvane may run the code of a place. */
export function TrustBadge({
  record: { trusted, trustedVia },
}: {
  record: Pick<RepoRecord, 'trusted' | 'trustedVia'>
}) {
  const t = useTranslation()
  const Icon = trusted ? ShieldCheck : ShieldQuestionMark
  // The folder is named only if trust is on and came through one. An untrusted record gets the
  // plain "off" text even with `trustedVia` set.
  const text =
    trusted && trustedVia !== null
      ? t('repo.trust.shieldInheritedTip', { folder: trustedVia })
      : t(trusted ? 'repo.trust.shieldOn' : 'repo.trust.shieldOff')
  return (
    <OptionalTooltip content={text}>
      <span role="img" aria-label={text} data-trusted={trusted} className={styles.shield}>
        <Icon aria-hidden className={iconClass()} />
      </span>
    </OptionalTooltip>
  )
}
