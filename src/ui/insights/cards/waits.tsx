/*
 * Shows for each kind of wait how often it came and its median length. Two metrics with the same
 * grouping are joined by kind over a fixed list, and kinds that never came are left out when
 * drawing. The bars share the total as their scale.
 */
import { Hourglass } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards } from '../data/metric-cards.ts'
import { formatCount, formatFigure } from '../parts/figures.ts'
import { StackedBar } from '../parts/parts.tsx'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'

/**
 * A kind that is not listed here gets no row and is missing from the total.
 */
const kinds = ['permission', 'question', 'plan'] as const
/**
 * Counts first, medians second: the results are taken apart in this order.
 */
const cards = [
  { id: 'waits', groupBy: ['kind'] },
  { id: 'wait_duration_ms', groupBy: ['kind'], aggregation: 'median' as const },
]

/** How often agents waited for their person, and how long. */
export function WaitsCard({ query }: CardProps) {
  const t = useTranslation()
  const results = useMetricCards(cards, query)
  const [counts, medians] = results.map(({ result }) => new Map(result?.groups?.map(({ key, value }) => [key, value])))
  // A missing count is 0, but a missing median stays null, as 0 would claim a wait without length.
  const rows = kinds.map((kind) => ({ kind, count: counts?.get(kind) ?? 0, median: medians?.get(kind) ?? null }))
  // With 3 permissions and 1 question the bars are 3 and 1 on a scale of 4.
  const total = rows.reduce((sum, { count }) => sum + count, 0)
  return (
    <CardFrame
      title={t('dashboard.insights.waits.title')}
      results={results}
      shape="rows"
      isEmpty={total === 0}
      empty={{ icon: Hourglass, title: t('dashboard.insights.waits.empty') }}
    >
      <ul className={styles.waits}>
        {rows
          .filter(({ count }) => count > 0)
          .map(({ kind, count, median }) => (
            <li key={kind}>
              <span>{t(`dashboard.insights.waits.${kind}`)}</span>
              <StackedBar
                segments={[{ key: kind, value: count, colour: 'oklch(var(--status-attention))' }]}
                scale={total}
              />
              <span className={styles.figure}>{formatCount(count, t.locale)}</span>
              <span className={styles.figure}>
                {t('dashboard.insights.waits.median', { time: formatFigure(t, median, { unit: 'ms' }) })}
              </span>
            </li>
          ))}
      </ul>
    </CardFrame>
  )
}
