/*
 * Draws one candidate as a toggle button with its icon, title, status, reference and age, and a
 * button for its details where the panel offers them. What is picked and what a press does come
 * from the panel context, so the row keeps no state of its own. Whether the task already holds the
 * item is worked out by the list and passed in as `held`.
 */
import { Check } from 'lucide-react'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import { PickDetailsButton } from '#ui/providers/add-dialog/pick-details-button.tsx'
import type { ExplorerCandidate } from '../candidate.ts'
import styles from './explorer.module.css'
import { useExplorerPanel } from './panel-context.ts'

interface CandidateRowProps {
  candidate: ExplorerCandidate
  /** The task has it already. */
  held: boolean
}

/** An issue or pull request that a press picks, or leaves again. */
export function CandidateRow({ candidate, held }: CandidateRowProps) {
  const t = useTranslation()
  // `toggle` runs on a press, `point` on focus and on pointer movement, so the keyboard and the
  // mouse both tell the panel which candidate is looked at. `showDetails` may be undefined, and
  // then there is no details button.
  const { pickedKeys, point, showDetails, toggle } = useExplorerPanel()
  const { identifier, key, kind, meta, repoName, status, title, updatedAt } = candidate
  // Picks are found by the candidate's own key, while `held` comes from a key made of its URL and
  // kind. The two sets can't be exchanged.
  const isPicked = pickedKeys.has(key)
  // An empty age leaves out its element, as a missing repository name does.
  const age = messageAgeText(t, updatedAt, useNow())
  // The details button stands beside the row's button because buttons can't be nested. `held`
  // disables only the row's button, so details can still be opened for a linked item. `||
  // undefined` removes `data-picked` when the row isn't picked; a plain false would be written out
  // as the text "false", and the attribute would still be there.
  return (
    <div className={styles.rowFrame} data-picked={isPicked || undefined}>
      <button
        type="button"
        aria-pressed={isPicked}
        disabled={held}
        className={styles.row}
        onClick={() => toggle(candidate)}
        onFocus={() => point(candidate)}
        onPointerMove={() => point(candidate)}
      >
        <ResourceKindIcon kind={kind} token={status.token} category={status.category} />
        <span className={styles.rowText}>
          <span className={styles.titleLine}>
            <TruncationTooltip content={title}>
              <span className={styles.rowTitle}>{title}</span>
            </TruncationTooltip>
            {status.category && <InlineTag>{status.token}</InlineTag>}
            {held && <InlineTag>{t('taskDetail.addDialog.provider.linkedFilterCurrent')}</InlineTag>}
          </span>
          <span className={styles.metaLine}>
            <span className={styles.reference}>{shortReference(identifier)}</span>
            {repoName && <span className={styles.repoName}>{repoName}</span>}
            <span className={styles.providerName}>{meta}</span>
            {age && <span className={styles.age}>{age}</span>}
          </span>
        </span>
        {isPicked && <Check aria-hidden className={iconClass()} />}
      </button>
      {showDetails && <PickDetailsButton name={title} phone onClick={(opener) => showDetails(candidate, opener)} />}
    </div>
  )
}
