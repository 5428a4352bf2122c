/*
 * Renders the small chip beside the name of a changes panel. Its kind picks one of three shapes: a
 * count with an icon, a picked commit, or a note of free text. Both counts share one component and
 * one way to write the number, and for counts and commits the words of the tooltip are also the
 * accessible name.
 */
import { FileDiff, Files, GitCommitHorizontal } from 'lucide-react'
import type { ReactElement } from 'react'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './header-chips.module.css'

/** What a changes panel says of its list, beside its name. */
export type HeaderChip =
  /** A null `count`: there are changes, and nobody counted them. `capped`: there are more. */
  | { kind: 'workingCount'; count: number | null; capped: boolean }
  | { kind: 'allFilesCount'; count: number; capped: boolean }
  | { kind: 'pick'; sha: string }
  | { kind: 'text'; text: string }

export function PanelHeaderChip({ chip }: { chip: HeaderChip }): ReactElement {
  const t = useTranslation()
  switch (chip.kind) {
    case 'workingCount': {
      const { count, capped } = chip
      // Has to come first: without a number the chip shows a bare plus sign, and the texts below
      // would have no count to fill in.
      if (count === null) return <CountChip icon={FileDiff} text="+" tip={t('changesPanel.changedFilesNotCounted')} />
      const key = capped ? 'changesPanel.changedFilesCountUncounted' : 'changesPanel.changedFilesCount'
      return <CountChip icon={FileDiff} text={countText(t.locale, chip)} tip={t(key, { count })} />
    }
    case 'allFilesCount': {
      const { count, capped } = chip
      const key = capped ? 'changesOverlay.allFilesCountAtLeast' : 'changesOverlay.allFilesCount'
      // The count goes in twice, as a number and as it is written in the current locale.
      const tip = t(key, { count, countText: count.toLocaleString(t.locale) })
      return <CountChip icon={Files} text={countText(t.locale, chip)} tip={tip} />
    }
    case 'pick': {
      // One text for both the tooltip and the label, so a screen reader hears what the pointer
      // shows.
      const tip = t('changesOverlay.pickedCommit', { sha: chip.sha })
      return (
        <Tooltip>
          <TooltipTrigger asChild>
            <Badge role="img" aria-label={tip} className={styles.chip}>
              <GitCommitHorizontal aria-hidden className={iconClass('sm')} />
              {chip.sha}
            </Badge>
          </TooltipTrigger>
          <TooltipContent>{tip}</TooltipContent>
        </Tooltip>
      )
    }
    case 'text':
      return (
        <TruncationTooltip content={chip.text}>
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the whole text by keyboard */}
          <span role="note" tabIndex={0} className={styles.note}>
            {chip.text}
          </span>
        </TruncationTooltip>
      )
  }
}

/**
 * In English, 1000 with capped set gives "1,000+". A null count has its own chip in
 * PanelHeaderChip and doesn't get here, so the zero only satisfies the type.
 */
const countText = (locale: string, { count, capped }: { count: number | null; capped: boolean }) =>
  `${(count ?? 0).toLocaleString(locale)}${capped ? '+' : ''}`

/**
 * The label takes the place of the short text for screen readers, which read the whole tip instead
 * of "12+".
 */
const CountChip = ({ icon: Icon, text, tip }: { icon: typeof Files; text: string; tip: string }) => (
  <Tooltip>
    <TooltipTrigger asChild>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tooltip by keyboard */}
      <span role="img" tabIndex={0} aria-label={tip} className={styles.chip}>
        <Icon aria-hidden className={iconClass('sm')} />
        {text}
      </span>
    </TooltipTrigger>
    <TooltipContent>{tip}</TooltipContent>
  </Tooltip>
)
