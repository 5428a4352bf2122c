/*
 * Draws the small building blocks of the insight cards: placeholders, an empty state, a toggle, a
 * sparkline, a stacked bar and labelled items with tips. None of them keeps state of its own:
 * numbers, colours and the expanded flag come in as props, and a click on the toggle goes back to
 * the owner through a callback. Legend items, column headers and stat tiles wrap themselves in a
 * TipCard and take keyboard focus when they have something to tell there. The placeholders and
 * drawings are hidden from screen readers, so the surrounding text has to carry their meaning.
 */
import type { ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './parts.module.css'
import { TipCard, type TipCardContent } from './tip-card.tsx'

export type SkeletonShape = 'funnel' | 'blocks' | 'bars' | 'area' | 'rows'

/**
 * Line widths for the shapes drawn as lines. 'area' and 'bars' return before the lookup in
 * CardSkeleton, so they need no entry here. The width also serves as the React key, so it may
 * occur once per list.
 */
const lines = {
  funnel: ['100%', '80%', '60%', '45%', '30%'],
  blocks: ['100%', '83.333%', '66.667%'],
  rows: ['66.667%', '50%', '75%'],
}
/**
 * Heights in percent, which double as React keys and so must stay distinct.
 */
const bars = [40, 65, 50, 85, 70, 55, 95, 60]

/** Has about the shape of what is to come, so that nothing jumps. */
export function CardSkeleton({ shape }: { shape: SkeletonShape }) {
  if (shape === 'area') return <div aria-hidden className={mergeClassNames(styles.bone, styles.area)} />
  if (shape === 'bars') {
    return (
      <div aria-hidden className={styles.boneBars}>
        {bars.map((height) => (
          <div key={height} className={styles.bone} style={{ height: `${height}%` }} />
        ))}
      </div>
    )
  }
  // 'blocks' gets three tiles above its lines; 'funnel' and 'rows' are lines alone.
  return (
    <div aria-hidden className={styles.boneLines}>
      {shape === 'blocks' && (
        <div className={styles.boneTiles}>
          {[1, 2, 3].map((tile) => (
            <div key={tile} className={styles.bone} />
          ))}
        </div>
      )}
      {lines[shape].map((width) => (
        <div key={width} className={mergeClassNames(styles.bone, styles.boneLine)} style={{ width }} />
      ))}
    </div>
  )
}

interface EmptyCardProps {
  icon: IconComponent
  title: string
  hint?: string | undefined
  tone?: 'quiet' | 'danger'
  children?: ReactNode
}

export const EmptyCard = ({ icon: Icon, title, hint, tone = 'quiet', children }: EmptyCardProps) => (
  <div className={styles.empty} data-tone={tone}>
    <Icon aria-hidden className={iconClass('md', styles.emptyIcon)} />
    <p className={styles.emptyTitle}>{title}</p>
    {hint && <p className={styles.emptyHint}>{hint}</p>}
    {children}
  </div>
)

interface ShowAllToggleProps {
  hidden: number
  expanded: boolean
  onToggle: () => void
}

export function ShowAllToggle({ hidden, expanded, onToggle }: ShowAllToggleProps) {
  const t = useTranslation()
  // While expanded the button stays even with nothing hidden, or there would be no way back to the
  // short list.
  if (hidden === 0 && !expanded) return null
  return (
    <Button variant="quiet" size="xs" aria-expanded={expanded} className={styles.showAll} onClick={onToggle}>
      {expanded ? t('dashboard.insights.card.showFewer') : t('dashboard.insights.card.showAll', { count: hidden })}
    </Button>
  )
}

interface SparklineProps {
  values: readonly number[]
  /** The values of the time before. Only their end is drawn, as long as the current line. */
  previous: readonly number[]
}

export function Sparkline({ values, previous }: SparklineProps) {
  // With values [2, 4] and previous [1, 8, 4] this keeps [8, 4]. For empty values slice(-0) keeps
  // the whole list, but the length check below then draws nothing.
  const before = previous.slice(-values.length)
  // Both lines share this maximum, so their heights can be compared. The 0 keeps Math.max from
  // answering -Infinity for empty lists.
  const highest = Math.max(...values, ...before, 0)
  // A highest value of 0 would divide by zero in draw, and a single point makes no line.
  if (highest === 0 || values.length < 2) return null
  // Open at the right: the last bucket still grows.
  const draw = (line: readonly number[]) =>
    line.map((value, index) => `${(index / values.length) * 100},${28 - (value / highest) * 26}`).join(' ')
  // In a box of 100 by 30, zero lies at y 28 and the highest value at y 2, which leaves room for
  // the stroke. Values [2, 4] with a highest of 8 give "0,21.5 50,15".
  return (
    <svg aria-hidden viewBox="0 0 100 30" preserveAspectRatio="none" className={styles.sparkline}>
      {before.length > 1 && <polyline points={draw(before)} className={styles.sparklineBefore} />}
      <polyline points={draw(values)} className={styles.sparklineNow} />
    </svg>
  )
}

interface LegendItemProps {
  colour: string
  label: string
  shape?: 'square' | 'line'
  hint?: string | undefined
}

export function LegendItem({ colour, label, shape = 'square', hint }: LegendItemProps) {
  // Focus is given only where there is a tip, so that plain items add no stops for the Tab key.
  const item = (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tip by keyboard
    <span className={styles.legendItem} {...(hint && { tabIndex: 0 })}>
      <span aria-hidden className={styles[shape]} style={{ background: colour }} />
      {label}
    </span>
  )
  return <TipCard tip={hint ? { title: label, text: hint } : undefined}>{item}</TipCard>
}

export interface BarSegment {
  key: string
  value: number
  colour: string
}

/**
 * Segment widths are shares of the scale, not of their sum: a value of 50 on a scale of 200 fills
 * 25%. Bars given the same scale can thus be compared, and a bar may end short of its full width.
 */
export const StackedBar = ({ segments, scale }: { segments: readonly BarSegment[]; scale: number }) => (
  <span aria-hidden className={styles.stackedBar}>
    {segments
      .filter(({ value }) => value > 0)
      .map(({ key, value, colour }) => (
        <span key={key} style={{ width: `${scale > 0 ? (value / scale) * 100 : 0}%`, background: colour }} />
      ))}
  </span>
)

interface ColumnHeaderProps {
  label: string
  hint?: string | undefined
}

export const ColumnHeader = ({ label, hint }: ColumnHeaderProps) => (
  <th scope="col" className={styles.columnHeader}>
    <TipCard tip={hint ? { title: label, text: hint } : undefined}>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tip by keyboard */}
      <span {...(hint && { tabIndex: 0 })}>{label}</span>
    </TipCard>
  </th>
)

interface StatTileProps {
  label: string
  value: string
  text?: string | undefined
  rows?: TipCardContent['rows']
  tone?: 'danger' | undefined
  children?: ReactNode
}

export const StatTile = ({ label, value, text, rows, tone, children }: StatTileProps) => (
  <TipCard tip={text || rows ? { title: label, text, ...(rows && { rows }) } : undefined}>
    {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tip by keyboard */}
    <div className={styles.tile} data-tone={tone} {...((text || rows) && { tabIndex: 0 })}>
      <span className={styles.tileValue}>{value}</span>
      <span className={styles.tileLabel}>{label}</span>
      {children}
    </div>
  </TipCard>
)
