/*
 * Draws the working time of agents as an area chart with one series for each agent. A single
 * metric request is grouped by the time unit of the chosen period and by adapter, its cells are
 * turned into series, and the same series feed both the chart and the legend. The card frame
 * decides whether they are shown at all.
 */
import { Activity } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards } from '../data/metric-cards.ts'
import { periods } from '../data/period.ts'
import { groupSeriesByKey } from '../data/series.ts'
import { AreaChart } from '../parts/area-chart.tsx'
import { formatFigure, seriesColour } from '../parts/figures.ts'
import { LegendItem } from '../parts/parts.tsx'
import { useAgentNames } from '#ui/agents/agent-names.ts'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'

/** How long which agents worked, over time. */
export function ActivityCard({ query, period }: CardProps) {
  const t = useTranslation()
  const nameOf = useAgentNames()
  // The same unit goes into the request and into the chart, so the buckets asked for are the ones
  // drawn.
  const { unit } = periods[period]
  const results = useMetricCards([{ id: 'agent_ms', groupBy: [unit, 'adapter'] }], query)
  // One card is asked for, so its result is the first. Until there are keys, empty lists make an
  // empty series.
  const { result, keys = [] } = results[0]!
  // The order matters: the legend takes each colour from the position in this list.
  const series = groupSeriesByKey(result?.cells ?? [], keys).map((each) => ({ ...each, label: nameOf(each.key) }))
  const title = t('dashboard.insights.activity.title')
  return (
    <CardFrame
      wide
      title={title}
      results={results}
      shape="area"
      isEmpty={series.length === 0}
      empty={{ icon: Activity, title: t('dashboard.insights.activity.empty') }}
      legend={
        <span className={styles.legend}>
          {series.map(({ key, label, total }, index) => (
            <LegendItem
              key={key}
              colour={seriesColour(index)}
              label={label}
              hint={t('dashboard.insights.activity.total', { time: formatFigure(t, total, { unit: 'ms' }) })}
            />
          ))}
        </span>
      }
    >
      <AreaChart
        label={title}
        series={series}
        keys={keys}
        unit={unit}
        format={(value) => formatFigure(t, value, { unit: 'ms' })}
      />
    </CardFrame>
  )
}
