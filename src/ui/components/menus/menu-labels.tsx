/*
 * Draws what stands inside menu rows: labels with hints, the mark of the current choice, disabled
 * rows, colours and counts. The components hold no state and get what they show from their caller.
 * The check mark and the colour are hidden from screen readers, and hidden words stand in where
 * the meaning would be lost.
 */
import { Check } from 'lucide-react'
import { iconClass } from '../primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '../primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuParts } from './menu-kinds.ts'
import styles from './menu-labels.module.css'

interface MenuRowLabelProps {
  label: string
  /** What the row is set to, at its end. */
  hint?: string | undefined
  /**
   * For an owner that points to the hint, as with `aria-describedby`. The id is on the page only
   * while there is a hint.
   */
  hintId?: string
  /** Never cut. */
  hintWhole?: boolean
}

export function MenuRowLabel({ label, hint, hintId, hintWhole = false }: MenuRowLabelProps) {
  // An empty hint counts as none. The label is then plain text, without the spans that share out
  // the room.
  if (!hint) return label
  return (
    <>
      <span className={styles.rowLabel}>{label}</span>{' '}
      <span className={styles.hintRoom}>
        <span id={hintId} data-menu-row-hint="" className={hintWhole ? styles.wholeHint : styles.hint}>
          {hint}
        </span>
      </span>
    </>
  )
}

export const TwoLineMenuLabel = ({ label, hint }: { label: string; hint: string }) => (
  <span className={styles.lines}>
    <span>{label}</span>
    <span>{hint}</span>
  </span>
)

/** Behind the choice that holds now. */
export function CurrentStageMarker() {
  const t = useTranslation()
  // The comma separates the hidden words from the label before them when the row is read out.
  return (
    <>
      <VisuallyHidden>, {t('dashboard.stage.menu.currentSr')}</VisuallyHidden>
      <Check aria-hidden className={iconClass('sm', styles.current)} />
    </>
  )
}

/**
 * The item is only marked with `aria-disabled`: the arrow keys would skip a truly disabled one,
 * and its reason would never show. Preventing `onSelect` is what stops the choice, and it keeps
 * the menu open.
 */
interface DisabledReasonItemProps {
  parts: Pick<MenuParts, 'Item'>
  label: string
  reason: string
}

/** Can't be chosen, and says why to whoever gets there. */
export const DisabledReasonItem = ({ parts: { Item }, label, reason }: DisabledReasonItemProps) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <Item aria-disabled className={styles.disabled} onSelect={(event) => event.preventDefault()}>
        {label}
      </Item>
    </TooltipTrigger>
    <TooltipContent side="right">{reason}</TooltipContent>
  </Tooltip>
)

/** The colour of a group of tasks. */
export const GroupSwatch = ({ color }: { color: string | null }) => (
  <span
    aria-hidden
    className={styles.swatch}
    style={color === null ? undefined : { background: `oklch(var(--group-${color}))` }}
  />
)

interface MenuCountCellProps {
  count: number | undefined
  loading?: boolean
  warn?: boolean
  countLabel?: (count: number) => string
}

/** How many there are, in a column of its own. */
export function MenuCountCell({ count, loading = false, warn = false, countLabel }: MenuCountCellProps) {
  const t = useTranslation()
  // Zero is a count like any other and is shown, and a known count stays while `loading` is set.
  // An undefined one gives '…' during loading and an empty cell otherwise. The digits are hidden
  // from screen readers, which hear the number through `countLabel`.
  return (
    <span className={styles.count} data-warn={warn || undefined}>
      {count === undefined && loading && '…'}
      {count !== undefined && (
        <>
          <span aria-hidden>{count.toLocaleString(t.locale)}</span>
          {countLabel && <VisuallyHidden>, {countLabel(count)}</VisuallyHidden>}
        </>
      )}
    </span>
  )
}
