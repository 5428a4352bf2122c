import type { ReactNode } from 'react'
import type { AttentionReason } from '#ui/tasks/rows/attention-reasons.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { formatRelativeTimeShort } from '#ui/shell/hooks/relative-age.ts'
import { RowFacts, RowMeta, RowTitle, RowTitleClamp, type TitleWeight } from './row-parts.tsx'
import styles from './rows.module.css'
import type { RowContext } from './use-row-context.ts'

interface TaskRowMetaProps {
  row: DashboardTaskRow
  /** What runs in the task's terminals. */
  live: ReactNode
  /** What its agents do; empty where a fact says it. */
  status: string
  /** Where a search has found it. */
  places: ReactNode
  chips?: ReactNode
  /** Why it needs the person. */
  needs: readonly AttentionReason[]
  /** The columns of a board tell how tasks stand, so a card first says where it belongs. */
  isCard?: boolean
}

/**
 * All that a row says below its title. Short of room the repository goes first, which a card keeps, and the facts' words
 * last. The style sheet decides that by the width of the list: measuring each row would cost more than drawing it.
 */
export const TaskRowMeta = ({ row, live, status, places, chips, needs, isCard = false }: TaskRowMetaProps) => (
  <div className={styles.meta}>
    {isCard && (
      <div className={styles.belongs}>
        {live}
        {row.repoText && <RowMeta>{row.repoText}</RowMeta>}
      </div>
    )}
    <div className={styles.about}>
      {!isCard && live}
      {status && <span className={styles.status}>{status}</span>}
      {places}
      {!isCard && row.repoText && <RowMeta className={styles.repo}>{row.repoText}</RowMeta>}
      {chips}
    </div>
    <RowFacts row={row} facts={needs} />
  </div>
)

interface TaskRowBodyProps extends TaskRowMetaProps {
  context: Pick<RowContext, 't' | 'now'>
  weight: TitleWeight
  afterTitle?: ReactNode
}

export const TaskRowBody = ({ weight, afterTitle, context, ...meta }: TaskRowBodyProps) => (
  <>
    <span className={styles.name}>
      <RowTitle weight={weight}>{meta.row.title}</RowTitle>
      {afterTitle}
    </span>
    <RowAge row={meta.row} context={context} />
    <TaskRowMeta {...meta} />
  </>
)

const RowAge = ({ row, context }: Pick<TaskRowBodyProps, 'row' | 'context'>) => (
  <time dateTime={row.lastActivityAt} data-row-time="" className={styles.time}>
    {formatRelativeTimeShort(context.t, Date.parse(row.lastActivityAt), context.now)}
  </time>
)

/** The body of a task's card in a column of a board, which is narrow: the title has two lines. */
export const TaskCardBody = ({ weight, afterTitle, context, ...meta }: TaskRowBodyProps) => (
  <>
    <span className={styles.cardTitle}>
      <RowTitleClamp weight={weight}>{meta.row.title}</RowTitleClamp>
      {afterTitle}
      <RowAge row={meta.row} context={context} />
    </span>
    <TaskRowMeta {...meta} isCard />
  </>
)
