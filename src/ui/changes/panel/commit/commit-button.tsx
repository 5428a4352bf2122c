/*
 * Draws the two small pieces that stand for committing: a button that opens the commit form
 * through its caller, and a badge with the staged and total counts. Each puts its full text into a
 * tooltip and an aria-label, so that little has to be visible. Neither keeps state; both follow
 * their props and the current translation.
 */
import { GitCommitHorizontal } from 'lucide-react'
import type { Ref } from 'react'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { StagingModel } from '../staging/staging-model.ts'
import styles from './commit-button.module.css'

interface CommitActionButtonProps {
  ref: Ref<HTMLButtonElement>
  branch: string
  /** There are changes that wait to be committed. */
  isNext: boolean
  /** Why nothing can be committed or amended now. */
  obstacle: string | null
  /**
   * Is handed to the button also while there is an obstacle, because that sets `aria-disabled` and
   * not `disabled`. The caller has to be ready for a press then.
   */
  onClick: () => void
}

/** Opens the commit form. In a narrow panel only its icon is left, and the tooltip says the rest. */
export function CommitActionButton({ ref, branch, isNext, obstacle, onClick }: CommitActionButtonProps) {
  const t = useTranslation()
  return (
    <OptionalTooltip content={obstacle ?? t('changesOverlay.commitActionOnBranch', { branch })}>
      <Button
        ref={ref}
        data-commit-action=""
        size="sm"
        variant={isNext ? 'primary' : 'ghost'}
        aria-disabled={obstacle !== null}
        aria-label={t('changesOverlay.commitAction')}
        className={styles.action}
        onClick={onClick}
      >
        <GitCommitHorizontal aria-hidden className={iconClass()} />
        <span>{t('changesOverlay.commitAction')}</span>
      </Button>
    </OptionalTooltip>
  )
}

export function StagedBadge({ staging: { stagedCount, total } }: { staging: StagingModel }) {
  const t = useTranslation()
  // The numbers are formatted for the locale first, so 1234 reads 1,234 in English. Badge and
  // label take the same strings and can't disagree.
  const values = { staged: stagedCount.toLocaleString(t.locale), total: total.toLocaleString(t.locale) }
  const label = t('changesOverlay.stagedOfTotal', values)
  return (
    <OptionalTooltip content={label}>
      <Badge role="img" size="compact" aria-label={label} className={styles.badge}>
        {t('changesOverlay.stagedBadge', values)}
      </Badge>
    </OptionalTooltip>
  )
}
