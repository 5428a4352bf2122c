/*
 * Draws one run as a list item with two controls side by side: a wide button that selects the run,
 * and a menu with the actions from useRunActions. Icon, tone and label come from runRowStatus, the
 * title and reason from their own helpers, and the row keeps no state itself. Selection and the
 * current time belong to the parent.
 */
import { Ellipsis, Pin } from 'lucide-react'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePinnedRuns } from '../runs/kept-runs.ts'
import { runTime, type AutomationRunRow } from '../runs/run-sections.ts'
import { runReason, runRowStatus, runTitle } from '../runs/run-status.ts'
import styles from '../automations.module.css'
import { useRunActions } from './run-actions.ts'

interface RunRowProps {
  row: AutomationRunRow
  /** Absent where the rows stand under their automation. */
  automationName?: string | undefined
  /**
   * Handed in by the parent, since the row has no timer: ages move on when the parent renders with
   * a newer value.
   */
  now: number
  isSelected: boolean
  /**
   * Gets the runId of the row's entry, also when the row stands for several runs.
   */
  onSelect: (runId: string) => void
}

/**
 * The menu is a sibling of the select button, not a child of it. Buttons may not be nested in
 * HTML, and a click on the menu would otherwise select the run as well.
 */
export function RunRow({ row, automationName, now, isSelected, onSelect }: RunRowProps) {
  const t = useTranslation()
  const actionsOf = useRunActions()
  const { isPinned } = usePinnedRuns()
  // The defaults make a row without a count or ids read as a single run.
  const { entry, runCount = 1, runIds = [], unread } = row
  const { icon: Icon, tone, label, spins } = runRowStatus(t, row)
  const title = runTitle(t, entry)
  // The larger of the two counts wins: a runCount of 5 with 2 ids shows 5. A row with neither
  // gives max(1, 0) = 1, and the badge stays away because it needs more than 1.
  const count = Math.max(runCount, runIds.length)
  return (
    <li className={styles.run} data-selected={isSelected || undefined}>
      <button
        type="button"
        aria-pressed={isSelected}
        className={styles.runButton}
        onClick={() => onSelect(entry.runId)}
      >
        <Icon aria-hidden data-tone={tone} className={mergeClassNames(iconClass(), styles.toned, spins && spinning)} />
        <span className={styles.runTitle} data-unread={unread}>
          {title}
        </span>
        {isPinned(entry) && <Pin role="img" aria-label={t('automations.run.pinned')} className={iconClass('sm')} />}
        {count > 1 && <Badge size="compact">{t('automations.run.count', { count })}</Badge>}
        <span className={styles.runDetail}>
          {[automationName, label, runReason(t, entry)].filter(Boolean).join(' · ')}
        </span>
        <time className={styles.runTime}>{formatAge(t, runTime(entry), now, true)}</time>
      </button>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton label={t('automations.run.actions', { title })}>
            <Ellipsis />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {actionsOf(row).map((action) => (
            <DropdownMenuItem key={action.id} onSelect={action.run}>
              {action.label}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
    </li>
  )
}
