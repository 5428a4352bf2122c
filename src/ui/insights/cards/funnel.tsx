/*
 * Draws how many closed tasks reached each stage, as bars below each other. One metric, grouped by
 * stage, is turned into a lookup by stage, and a fixed list of stages decides which bars there are
 * and in what order.
 */
import { Filter } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards } from '../data/metric-cards.ts'
import { formatCount } from '../parts/figures.ts'
import { StackedBar } from '../parts/parts.tsx'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'

/**
 * Each name is the group key in the answer and also the end of a translation key.
 */
const stages = ['created', 'prompted', 'worked', 'pull_request', 'merged'] as const

/** How far the tasks came that were closed. */
export function FunnelCard({ query }: CardProps) {
  const t = useTranslation()
  const results = useMetricCards([{ id: 'task_funnel', groupBy: ['stage'] }], query)
  // Without an answer the map is empty, and each stage reads 0.
  const reached = new Map(results[0]!.result?.groups?.map(({ key, value }) => [key, value ?? 0]))
  // The first stage sets the scale of all bars: with 40 created and 10 merged, the last bar is 10
  // on a scale of 40.
  const all = reached.get('created') ?? 0
  return (
    <CardFrame
      title={t('dashboard.insights.funnel.title')}
      results={results}
      shape="funnel"
      isEmpty={all === 0}
      empty={{ icon: Filter, title: t('dashboard.insights.funnel.empty') }}
    >
      <ul className={styles.bars}>
        {stages.map((stage) => (
          <li key={stage} className={styles.barRow}>
            <span className={styles.name}>{t(`dashboard.insights.funnel.${stage}`)}</span>
            <span className={styles.figure}>{formatCount(reached.get(stage) ?? 0, t.locale)}</span>
            <StackedBar
              segments={[{ key: stage, value: reached.get(stage) ?? 0, colour: 'oklch(var(--brand))' }]}
              scale={all}
            />
          </li>
        ))}
      </ul>
    </CardFrame>
  )
}
