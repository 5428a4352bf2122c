/*
 * Shows a table with one row for each pair of agent and model, giving working time, turns, tokens
 * and cost. Four metric requests go out together and are joined into rows, which the table then
 * formats. The cells for tokens and cost tell an unknown figure from a zero, and offer a tip with
 * the breakdown or the reason where there is one.
 */
import { Bot } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { translateCoverage } from '../data/coverage-texts.ts'
import { useMetricCards } from '../data/metric-cards.ts'
import { modelDisplayName } from '../data/model-name.ts'
import { agentModelRows, type AgentModelRow } from '../data/rows.ts'
import { formatCount, formatFigure, formatMoney, seriesColour, unknownValue } from '../parts/figures.ts'
import { ColumnHeader, StackedBar } from '../parts/parts.tsx'
import { TipCard } from '../parts/tip-card.tsx'
import { useAgentNames } from '#ui/agents/agent-names.ts'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'

const pair = ['adapter', 'model']
/**
 * The results are taken apart by position in the component, as time, tokens, turns and cost, so a
 * change of order here has to be made there too. Tokens are also grouped by kind, as the tip lists
 * each kind by itself.
 */
const cards = [
  { id: 'agent_ms', groupBy: pair },
  { id: 'tokens', groupBy: [...pair, 'token_kind'] },
  { id: 'turns', groupBy: pair },
  { id: 'cost', groupBy: pair },
]
/**
 * Each name is both a field of the row and the end of a translation key, so a new kind needs both.
 * The order is that of the lines in the tip.
 */
const tokenKinds = ['input', 'output', 'cacheRead', 'cacheWrite'] as const

export function AgentsModelsCard({ query }: CardProps) {
  const t = useTranslation()
  const nameOf = useAgentNames()
  const results = useMetricCards(cards, query)
  const [time, tokens, turns, cost] = results.map(({ result }) => result)
  // A request without a result counts as empty, so the rows can be built before all four have
  // arrived. Cost is handed over whole and not just as groups, because its coverage goes along.
  // Adapter and model together form the React key, so a pair may occur only once.
  const rows = agentModelRows(time?.groups ?? [], {
    tokens: tokens?.groups ?? [],
    turns: turns?.groups ?? [],
    cost: cost ?? { coverage: { adapters: [] } },
  })
  // The longest time is the full scale for all bars: with rows of 600 and 300 ms, the second is
  // measured as 300 of 600. The 1 keeps the scale above zero when there are no rows, where
  // Math.max alone would give -Infinity, or when all times are 0.
  const longest = Math.max(...rows.map(({ timeMs }) => timeMs), 1)
  return (
    <CardFrame
      wide
      title={t('dashboard.insights.agentsModels.title')}
      results={results}
      shape="rows"
      isEmpty={rows.length === 0}
      empty={{ icon: Bot, title: t('dashboard.insights.agentsModels.empty') }}
    >
      <div className={styles.scroller}>
        <table className={styles.table}>
          <thead>
            <tr>
              <th scope="col">{t('dashboard.insights.agentsModels.agent')}</th>
              <ColumnHeader
                label={t('dashboard.insights.agentsModels.time')}
                hint={t('dashboard.insights.agentsModels.timeHint')}
              />
              <ColumnHeader label={t('dashboard.insights.agentsModels.turns')} />
              <ColumnHeader label={t('dashboard.insights.agentsModels.tokens')} />
              <ColumnHeader label={t('dashboard.insights.agentsModels.cost')} />
            </tr>
          </thead>
          <tbody>
            {rows.map((row) => (
              <tr key={`${row.adapterId}|${row.model}`}>
                <th scope="row">
                  <span className={styles.name}>{nameOf(row.adapterId)}</span>{' '}
                  {row.model && <span className={styles.detail}>{modelDisplayName(row.model)}</span>}
                  <StackedBar
                    segments={[{ key: 'time', value: row.timeMs, colour: seriesColour(0) }]}
                    scale={longest}
                  />
                </th>
                <td>{formatFigure(t, row.timeMs, { unit: 'ms' })}</td>
                <td>{formatCount(row.turns, t.locale)}</td>
                <td>
                  <TokensCell row={row} />
                </td>
                <td>
                  <CostCell {...row} />
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </CardFrame>
  )
}

function TokensCell({ row }: { row: AgentModelRow }) {
  const t = useTranslation()
  // Missing token figures show the mark for unknown, as a 0 would claim that none were used.
  if (!row.hasTokens) return <span className={styles.muted}>{unknownValue}</span>
  // The tip lists all four kinds, including those with a count of 0, while the cell itself shows
  // only the total.
  const rows = tokenKinds.map((kind) => ({
    label: t(`dashboard.insights.tokens.${kind}`),
    value: formatCount(row[kind], t.locale),
  }))
  return (
    <TipCard tip={{ title: t('dashboard.insights.agentsModels.tokens'), rows }}>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tip by keyboard */}
      <span tabIndex={0}>{formatCount(row.total, t.locale)}</span>
    </TipCard>
  )
}

type CostCellProps = Pick<AgentModelRow, 'cost' | 'currencies' | 'costReason'>

/**
 * Falls through three cases: a known cost, an unknown one without a reason, and an unknown one
 * whose reason is given in a tip. Only the last can be focused, as only it has something to open.
 */
export function CostCell({ cost, currencies, costReason }: CostCellProps) {
  const t = useTranslation()
  // Compared with null and not tested for truth, so that a cost of 0 is still shown as money.
  if (cost !== null) return formatMoney(cost, currencies, t.locale)
  const unknown = <span className={styles.muted}>{unknownValue}</span>
  if (!costReason) return unknown
  return (
    <TipCard tip={{ title: t('dashboard.insights.agentsModels.cost'), text: translateCoverage(t, costReason) }}>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tip by keyboard */}
      <span tabIndex={0} className={styles.muted}>
        {unknownValue}
      </span>
    </TipCard>
  )
}
