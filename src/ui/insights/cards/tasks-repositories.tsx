/*
 * Shows tokens and cost for each pair of task and repo. Two metrics with the same grouping are
 * joined by their group key into rows, which are then cut to the first few until the person asks
 * for all. Names of tasks link to the task, unless it is deleted or there was none.
 */
import { Link } from '@tanstack/react-router'
import { FolderGit2 } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMetricCards } from '../data/metric-cards.ts'
import { taskRepoRows, type TaskRepoRow } from '../data/rows.ts'
import { formatCount } from '../parts/figures.ts'
import { ColumnHeader, ShowAllToggle } from '../parts/parts.tsx'
import { CostCell } from './agents-models.tsx'
import { CardFrame } from './card-frame.tsx'
import type { CardProps } from './card-props.ts'
import styles from './cards.module.css'
import { useExpandableRows } from './expandable-rows.ts'

/**
 * Shared by both metrics, because their groups are joined by key: task `t` in repo `r` is `t|r` in
 * either answer. A different order of dimensions in one of them would leave the costs unmatched.
 */
const groupBy = ['task', 'repo']
/**
 * The results come back in this order and are taken apart by position.
 */
const cards = [
  { id: 'tokens', groupBy },
  { id: 'cost', groupBy },
]

export function TasksRepositoriesCard({ query }: CardProps) {
  const t = useTranslation()
  const results = useMetricCards(cards, query)
  const [tokens, cost] = results.map(({ result }) => result)
  // A cost of null is kept as null, so that an unknown cost is not turned into 0 here.
  const costByKey = new Map((cost?.groups ?? []).map(({ key, value }) => [key, value]))
  const all = taskRepoRows(tokens?.groups ?? [], costByKey)
  // Cut after the join: of 10 rows 6 are shown and 4 are counted as hidden, while the card is
  // judged empty by the whole list.
  const { rows, toggle } = useExpandableRows(all)
  return (
    <CardFrame
      wide
      title={t('dashboard.insights.tasksRepos.title')}
      results={results}
      shape="rows"
      isEmpty={all.length === 0}
      empty={{ icon: FolderGit2, title: t('dashboard.insights.tasksRepos.empty') }}
    >
      <div className={styles.scroller}>
        <table className={styles.table}>
          <thead>
            <tr>
              <th scope="col">{t('dashboard.insights.tasksRepos.task')}</th>
              <th scope="col" className={styles.text}>
                {t('dashboard.insights.tasksRepos.repo')}
              </th>
              <ColumnHeader label={t('dashboard.insights.agentsModels.tokens')} />
              <ColumnHeader label={t('dashboard.insights.agentsModels.cost')} />
            </tr>
          </thead>
          <tbody>
            {rows.map((row) => (
              <tr key={row.key}>
                <th scope="row">
                  <TaskName row={row} />
                </th>
                <td className={styles.text}>
                  {row.repoName}
                  {row.repoDeleted && <DeletedTag />}
                </td>
                <td>{formatCount(row.tokens, t.locale)}</td>
                <td>
                  <CostCell cost={row.cost} currencies={cost?.currencies ?? []} />
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <ShowAllToggle {...toggle} />
    </CardFrame>
  )
}

/**
 * An empty id means work outside of a task, so it is checked first, before a link could be built
 * from it. A deleted task keeps its name but gets no link.
 */
function TaskName({ row: { taskId, taskName, taskDeleted } }: { row: TaskRepoRow }) {
  const t = useTranslation()
  if (taskId === '') return <span className={styles.muted}>{t('dashboard.insights.tasksRepos.noTask')}</span>
  if (taskDeleted) {
    return (
      <span className={styles.name}>
        {taskName}
        <DeletedTag />
      </span>
    )
  }
  return (
    <Link to="/task-detail/$taskId" params={{ taskId }} className={styles.name}>
      {taskName}
    </Link>
  )
}

function DeletedTag() {
  const t = useTranslation()
  return <span className={styles.detail}>{t('dashboard.insights.filter.deletedTag')}</span>
}
