/*
 * Shows how often each skill or command was used, as a bar split by the way it was started. One
 * metric is folded into a row for each name, the rows are cut to the first few, and one list of
 * ways feeds both the legend and the bar segments, so their colours agree.
 */
import { Wand } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards } from '../data/metric-cards.ts'
import { toolUsageRows } from '../data/rows.ts'
import { formatCount, seriesColour } from '../parts/figures.ts'
import { LegendItem, ShowAllToggle, StackedBar } from '../parts/parts.tsx'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'
import { useExpandableRows } from './expandable-rows.ts'

/** Skills and commands: typed by the person, or taken by the agent. */
export function ToolsSkillsCard({ query }: CardProps) {
  const t = useTranslation()
  const results = useMetricCards([{ id: 'skill_uses', groupBy: ['name', 'how', 'plugin'] }], query)
  // Groups of one name are added up: `review|typed|` with 2 and `review|tool|kit` with 3 make one
  // row with a count of 5.
  const all = toolUsageRows(results[0]!.result?.groups ?? [])
  const { rows, toggle } = useExpandableRows(all)
  // Taken over hidden rows too, so that bars keep their length when the list is expanded. The 1
  // keeps the scale above zero when there are no rows.
  const scale = Math.max(...all.map(({ count }) => count), 1)
  // Each key is also the field of a row that holds its count.
  const ways = [
    { key: 'typed', colour: seriesColour(0), label: t('dashboard.insights.toolsSkills.typed') },
    { key: 'tool', colour: seriesColour(2), label: t('dashboard.insights.toolsSkills.tool') },
  ] as const
  return (
    <CardFrame
      title={t('dashboard.insights.toolsSkills.title')}
      results={results}
      shape="rows"
      isEmpty={all.length === 0}
      empty={{ icon: Wand, title: t('dashboard.insights.toolsSkills.empty') }}
      legend={
        <span className={styles.legend}>
          {ways.map((way) => (
            <LegendItem {...way} key={way.key} />
          ))}
        </span>
      }
    >
      <ul className={styles.bars}>
        {rows.map((row) => (
          <li key={row.name} className={styles.barRow}>
            <span className={styles.name}>
              {row.name}
              {row.plugin && <span className={styles.detail}>{row.plugin}</span>}
            </span>
            <span className={styles.figure}>{formatCount(row.count, t.locale)}</span>
            <StackedBar segments={ways.map(({ key, colour }) => ({ key, colour, value: row[key] }))} scale={scale} />
          </li>
        ))}
      </ul>
      <ShowAllToggle {...toggle} />
    </CardFrame>
  )
}
