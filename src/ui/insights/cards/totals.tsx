/*
 * Shows the main figures of a period as tiles, each with its change against the period before and
 * a small chart. One list of metric ids drives the requests, the labels and the tiles, and results
 * are matched to ids by position. Each tile then works out its own change from its answer.
 */
import { ChartNoAxesCombined } from 'lucide-react'
import type { InsightsCard } from '#common/insights/query-request.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards, type MetricCardResult } from '../data/metric-cards.ts'
import { periods } from '../data/period.ts'
import { formatFigure } from '../parts/figures.ts'
import { Sparkline, StatTile } from '../parts/parts.tsx'
import { CardFrame } from './card-frame.tsx'
import styles from './cards.module.css'
import type { CardProps } from './card-props.ts'

const totals = ['agent_ms', 'turns', 'tokens', 'cost', 'wait_ms'] as const

/** Each figure against the same time before. */
export function TotalsCard({ query, period }: CardProps) {
  const t = useTranslation()
  // Grouping by the period's unit gives the chart its points: days for `7d`, weeks for `90d`.
  const cards = totals.map((id): InsightsCard => ({ id, groupBy: [periods[period].unit], compare: true }))
  const results = useMetricCards(cards, query)
  // A value of 0 counts as nothing here, just as null does, so the card is empty when no metric
  // has more to show.
  return (
    <CardFrame
      wide
      title={t('dashboard.insights.totals.title')}
      results={results}
      shape="blocks"
      isEmpty={results.every(({ result }) => !result?.value)}
      empty={{ icon: ChartNoAxesCombined, title: t('dashboard.insights.activity.empty') }}
    >
      <div className={styles.tiles}>
        {totals.map((id, index) => (
          <Total key={id} label={t(`dashboard.insights.totals.${id}`)} card={results[index]!} />
        ))}
      </div>
    </CardFrame>
  )
}

function Total({ label, card }: { label: string; card: MetricCardResult }) {
  const t = useTranslation()
  const { result, values = [], previousValues = [], bucket } = card
  // Without an answer the tile keeps its place and shows the text for null.
  if (!result) return <StatTile label={label} value={formatFigure(t, null, { unit: 'count' })} />
  const { value, previous } = result
  const before = previous?.value ?? null
  // 150 after 100 gives 0.5. There is no change to tell after 0, which would divide by zero, nor
  // after a period measured in part, which would be set against a whole one.
  const change = value !== null && before && !previous?.partial ? (value - before) / before : null
  // A rise gets a plus sign; 0.004 is rounded to 0% and gets none.
  const percent = new Intl.NumberFormat(t.locale, {
    style: 'percent',
    maximumFractionDigits: 0,
    signDisplay: 'exceptZero',
  })
  const rows = [
    { label: t('dashboard.insights.totals.now'), value: formatFigure(t, value, result) },
    { label: t('dashboard.insights.totals.before'), value: formatFigure(t, before, result) },
    ...(previous?.partial ? [{ value: t('dashboard.insights.totals.beforePartial'), meta: true }] : []),
  ]
  return (
    <StatTile label={label} value={formatFigure(t, value, result)} rows={rows}>
      <span className={styles.change}>{change === null ? '' : percent.format(change)}</span>
      {bucket && <Sparkline values={values} previous={previousValues} />}
    </StatTile>
  )
}
