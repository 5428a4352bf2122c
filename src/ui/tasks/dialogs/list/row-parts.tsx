/*
 * Small presentational parts for the rows, toolbar and dialogs of resource lists. They hold no
 * application state: what they show comes in as props, and a click is handed back through a
 * callback. The one with moving behaviour is the undo ring, which drives a browser animation from
 * timestamps, so that its position follows the clock and not the number of times it was drawn.
 */
import { Pencil } from 'lucide-react'
import { useLayoutEffect, useRef, type ReactElement, type ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { UndoCountdown } from '#ui/providers/add-dialog/held-changes.ts'
import { linkStateText } from '#ui/work/rows/resource-rows.tsx'
import styles from './resource-list.module.css'

/** How much time is left to take a removal back. */
export function UndoRing({ entry }: { entry: UndoCountdown | undefined }) {
  const progress = useRef<SVGCircleElement>(null)
  // Unpacked with defaults even without an entry, because the hooks below must run on each render
  // before the early return.
  const { countdown, armedAt, windowMs, pausedAt = null, held = false } = entry ?? {}
  // A layout effect sets the position before the browser paints, so the ring doesn't flash as full
  // first. "countdown" isn't read inside; as a dependency it starts the animation anew when it
  // alone changes.
  useLayoutEffect(() => {
    const circle = progress.current
    if (!circle || armedAt === undefined || windowMs === undefined) return
    // The circle's pathLength is 100, so one dash covers it whole and the offset reads as per
    // cent: 50 leaves half of the ring.
    const run = circle.animate([{ strokeDashoffset: 0 }, { strokeDashoffset: 100 }], {
      duration: windowMs,
      fill: 'forwards',
    })
    // A hidden page doesn't animate, so the place is worked out anew whenever it is seen again.
    const catchUp = () => {
      // Elapsed time since the start, up to the pause if there is one. Armed at 1000 and seen at
      // 4000, it jumps to 3000, which is 30% of a window of 10000.
      run.currentTime = (pausedAt ?? Date.now()) - armedAt
      if (pausedAt !== null) run.pause()
    }
    catchUp()
    document.addEventListener('visibilitychange', catchUp)
    // Each new run has to drop the old listener and animation, or two would move the same circle.
    return () => {
      document.removeEventListener('visibilitychange', catchUp)
      run.cancel()
    }
  }, [countdown, armedAt, windowMs, pausedAt])
  if (!entry) return null
  return (
    <svg viewBox="0 0 16 16" aria-hidden data-held={held || undefined} className={styles.ring}>
      <circle cx={8} cy={8} r={6} />
      <circle ref={progress} cx={8} cy={8} r={6} pathLength={100} strokeDasharray={100} transform="rotate(-90 8 8)" />
    </svg>
  )
}

/**
 * Shows one badge at most. Missing on disk comes first, then a worktree that is gone, then the
 * state of a link, and nothing where none of these applies.
 */
export function RowBadge({ resource }: { resource: TaskResourceRecord }) {
  const t = useTranslation()
  const { kind } = resource
  // The check of the kind has to come first, as it narrows the type to the records that have
  // onDisk.
  const isMissing = (kind === 'file' || kind === 'folder') && !resource.onDisk
  if (isMissing) return <span className={styles.warningBadge}>{t('taskDetail.resources.row.missing')}</span>
  if (kind === 'worktree' && resource.goneAt !== null) {
    return <span className={styles.warningBadge}>{t('taskDetail.tip.gone')}</span>
  }
  const state = kind === 'link' ? linkStateText(t, resource) : undefined
  return state ? <span className={styles.badge}>{state}</span> : null
}

interface ArchivedToggleProps {
  count: number
  pressed: boolean
  onChange: (pressed: boolean) => void
}

/**
 * The accessible label joins name and count into one phrase in place of the visible text. onChange
 * gets the state to switch to, not the click event.
 */
export function ArchivedToggle({ count, pressed, onChange }: ArchivedToggleProps) {
  const t = useTranslation()
  const label = t('taskDetail.resources.archived.toggle')
  return (
    <Button
      variant="ghost"
      size="xs"
      aria-pressed={pressed}
      aria-label={t('taskDetail.resources.tab.withCount', { label, count })}
      onClick={() => onChange(!pressed)}
    >
      {label} <span className={styles.count}>{count}</span>
    </Button>
  )
}

interface EditableCellProps {
  /** Nothing where the text can't be changed. */
  editLabel: string | undefined
  onEdit: () => void
  isTitle?: boolean
  children: ReactNode
}

/** The row has F2 for it, so the button is no tab stop. */
export function EditableCell({ editLabel, onEdit, isTitle = false, children }: EditableCellProps) {
  return (
    <span className={styles.cell} data-title={isTitle || undefined}>
      {children}
      {editLabel !== undefined && (
        <LinesTooltip lines={[editLabel, 'F2']}>
          <Button
            variant="ghost"
            size="xs"
            iconOnly
            tabIndex={-1}
            aria-label={editLabel}
            className={styles.edit}
            onClick={(event) => {
              // Keeps the click from handlers further up, where it could count as a click on the
              // row and change the selection anchor.
              event.stopPropagation()
              onEdit()
            }}
          >
            <Pencil aria-hidden className={iconClass('sm')} />
          </Button>
        </LinesTooltip>
      )}
    </span>
  )
}

/**
 * Titles may repeat, so the index serves as the key. An empty list leaves the heading alone, which
 * the confirmation of a single removal uses.
 */
export const TitledResourceList = ({ title, titles }: { title: string; titles: readonly string[] }) => (
  <span className={styles.titledList}>
    <strong>{title}</strong>
    {titles.map((each, index) => (
      <span key={index}>{each}</span>
    ))}
  </span>
)

/**
 * Takes a single element and not any node, since the trigger uses the child itself through
 * asChild.
 */
export const LinesTooltip = ({ lines, children }: { lines: readonly string[]; children: ReactElement }) => (
  <Tooltip>
    <TooltipTrigger asChild>{children}</TooltipTrigger>
    <TooltipContent>
      <span className={styles.lines}>
        {lines.map((line, index) => (
          <span key={index}>{line}</span>
        ))}
      </span>
    </TooltipContent>
  </Tooltip>
)
