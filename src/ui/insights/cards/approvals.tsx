/*
 * Lists the subjects that agents asked approval for, each with its total and a bar split by
 * decision. One metric request, grouped by subject and decision, is turned into rows, of which the
 * expandable list may show only a part. Legend, bars and spoken descriptions all run through the
 * same list of decisions, which keeps their order and colours in step.
 */
import { ShieldCheck } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards } from '../data/metric-cards.ts'
import { approvalRows, type ApprovalRow } from '../data/rows.ts'
import { formatCount } from '../parts/figures.ts'
import { LegendItem, ShowAllToggle, StackedBar } from '../parts/parts.tsx'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'
import { useExpandableRows } from './expandable-rows.ts'

/**
 * These names are also fields of a row, keys of the colours and ends of translation keys, so a new
 * decision needs an entry in each.
 */
const decisions = ['allow', 'reject', 'other'] as const
const colours = {
  allow: 'oklch(var(--status-success))',
  reject: 'oklch(var(--status-danger))',
  other: 'oklch(var(--content-subtle))',
}

/** What agents asked for, and how it was decided. */
export function ApprovalsCard({ query }: CardProps) {
  const t = useTranslation()
  const results = useMetricCards([{ id: 'approvals', groupBy: ['subject', 'decision'] }], query)
  const groups = results[0]!.result?.groups ?? []
  const all = approvalRows(groups)
  // Tells two empty states apart: no groups at all, or groups from which no row could be made.
  const emptyTitle = groups.length === 0 ? 'dashboard.insights.approvals.empty' : 'dashboard.insights.approvals.unnamed'
  // The rows to show now, while the toggle at the end of the card gets the props that go with
  // them.
  const { rows, toggle } = useExpandableRows(all)
  // Taken from all rows and not only the visible ones, so the bars keep their length when the list
  // is expanded. The 1 avoids a scale of 0, or of -Infinity for an empty list.
  const scale = Math.max(...all.map(({ total }) => total), 1)
  // Puts the split into words for the label of the total, as the bar shows it by colour. Decisions
  // with a count of 0 are left out: allow 3, reject 0 and other 1 give two parts, joined by a dot.
  const describe = (row: ApprovalRow) =>
    decisions
      .filter((decision) => row[decision] > 0)
      .map((decision) => `${t(`dashboard.insights.approvals.${decision}`)} ${formatCount(row[decision], t.locale)}`)
      .join(' · ')
  return (
    <CardFrame
      title={t('dashboard.insights.approvals.title')}
      results={results}
      shape="rows"
      isEmpty={all.length === 0}
      empty={{ icon: ShieldCheck, title: t(emptyTitle) }}
      legend={
        <span className={styles.legend}>
          {decisions.map((decision) => (
            <LegendItem
              key={decision}
              colour={colours[decision]}
              label={t(`dashboard.insights.approvals.${decision}`)}
            />
          ))}
        </span>
      }
    >
      <ul className={styles.bars}>
        {rows.map((row) => (
          <li key={row.subject} className={styles.barRow}>
            <span className={styles.name} title={row.subject}>
              {subjectName(row.subject)}
            </span>
            <span className={styles.figure} aria-label={describe(row)}>
              {formatCount(row.total, t.locale)}
            </span>
            <StackedBar
              segments={decisions.map((decision) => ({
                key: decision,
                value: row[decision],
                colour: colours[decision],
              }))}
              scale={scale}
            />
          </li>
        ))}
      </ul>
      <ShowAllToggle {...toggle} />
    </CardFrame>
  )
}

/** `execute:git push`, `mcp:server/tool`, `tool:Bash`: by their last part, people know them. */
const subjectName = (subject: string): string => subject.replace(/^(?:execute|tool|skill|mcp):/, '')
