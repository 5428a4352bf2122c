import { use, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatRelativeTimeShort } from '#ui/shell/hooks/relative-age.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import type { AttentionReason } from '#ui/tasks/rows/attention-reasons.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { AttendedRowContext } from '../navigation/attended-row.ts'
import styles from './rows.module.css'
import { factText, factTone } from './task-facts.ts'

/** How much a title stands out: a row with news, one without, and one that steps back. */
export type TitleWeight = 'strong' | 'normal' | 'quiet'

interface RowTitleProps {
  weight?: TitleWeight
  /** As long as it fits; else it ends in an ellipsis and shows the whole in a tooltip. */
  children: ReactNode
}

export const RowTitle = ({ weight = 'normal', children }: RowTitleProps) => (
  <CutText data-weight={weight} className={styles.title}>
    {children}
  </CutText>
)

/** For cards: on two lines at most. */
export const RowTitleClamp = ({ weight = 'normal', children }: RowTitleProps) => (
  <CutText data-weight={weight} className={clampedClass}>
    {children}
  </CutText>
)
const clampedClass = mergeClassNames(styles.title, styles.clamped)

export const RowMeta = ({ className, children }: { className?: string | undefined; children: ReactNode }) => (
  <CutText className={mergeClassNames(styles.metaText, className)}>{children}</CutText>
)

/** The tooltip comes inside: a browser forgets a press whose element is replaced before the button is up. */
function CutText({ children, ...props }: ComponentProps<'span'> & { 'data-weight'?: TitleWeight }) {
  const isAttended = use(AttendedRowContext)
  return (
    <span {...props}>
      {isAttended ? (
        <TruncationTooltip content={children}>
          <span className={styles.cut}>{children}</span>
        </TruncationTooltip>
      ) : (
        children
      )}
    </span>
  )
}

/** Says how long ago something was, and goes on with the clock. */
export function RowTime({ at }: { at: string }) {
  const t = useTranslation()
  const now = useNow()
  return (
    <time dateTime={at} data-row-time="" className={styles.time}>
      {formatRelativeTimeShort(t, Date.parse(at), now)}
    </time>
  )
}

interface RowFactsProps {
  row: DashboardTaskRow
  facts: readonly AttentionReason[]
}

/** Why the row needs the person: the first reason in words, and how many others there are. */
export function RowFacts({ row: { task }, facts }: RowFactsProps) {
  const t = useTranslation()
  const [first, ...others] = facts
  if (!first) return null
  const { label, tip } = factText(first, task, t)
  const otherLabels = others.map((fact) => factText(fact, task, t).label).join(', ')
  return (
    <span className={styles.facts}>
      <OptionalTooltip content={tip}>
        <span data-tone={factTone(first)} className={styles.fact}>
          <span aria-hidden className={styles.factDot} />
          <span className={styles.factText}>{label}</span>
        </span>
      </OptionalTooltip>
      {others.length > 0 && (
        <OptionalTooltip content={otherLabels}>
          <span>
            <span aria-hidden>+{others.length}</span>
            <VisuallyHidden>{otherLabels}</VisuallyHidden>
          </span>
        </OptionalTooltip>
      )}
    </span>
  )
}
