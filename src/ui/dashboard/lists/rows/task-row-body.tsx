import { useRef, type ReactNode } from 'react'
import { fitPart, FitStageScope, HideFromStage, useFitStage } from '#ui/components/fit/fit-stage.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { AttentionReason } from '#ui/dashboard/model/attention-reasons.ts'
import type { DashboardTaskRow } from '#ui/dashboard/model/task-rows.ts'
import { RowFacts, RowMeta, RowTime, RowTitle, RowTitleClamp, type TitleWeight } from './row-parts.tsx'
import styles from './rows.module.css'

interface TaskRowMetaProps {
  row: DashboardTaskRow
  /** What runs in the task's terminals. */
  live: ReactNode
  /** What its agents do; empty where a fact says it. */
  status: string
  /** Where it works. */
  places?: ReactNode
  chips?: ReactNode
  /** Why it needs the person. */
  needs: readonly AttentionReason[]
  className?: string | undefined
}

/** All that a row says below its title. Short of room the repository goes first, and the facts' words last. */
export function TaskRowMeta({ row, live, status, places, chips, needs, className }: TaskRowMetaProps) {
  const line = useRef<HTMLDivElement>(null)
  const stage = useFitStage(line, places ? 4 : 3)
  return (
    <div ref={line} className={mergeClassNames(styles.meta, className)}>
      <FitStageScope stage={stage}>
        <div {...fitPart} className={styles.about}>
          {live}
          {status && <span>{status}</span>}
          {places}
          {row.repoText && (
            <HideFromStage at={1}>
              <RowMeta shrinkFrom={0}>{row.repoText}</RowMeta>
            </HideFromStage>
          )}
          {chips}
        </div>
        <div {...fitPart} className={styles.facts}>
          <RowFacts row={row} facts={needs} shrinkFrom={1} glyphFrom={3} />
        </div>
      </FitStageScope>
    </div>
  )
}

interface TaskRowBodyProps extends TaskRowMetaProps {
  weight: TitleWeight
  afterTitle?: ReactNode
}

export const TaskRowBody = ({ weight, afterTitle, ...meta }: TaskRowBodyProps) => (
  <>
    <div className={styles.first}>
      <div className={styles.name}>
        <RowTitle weight={weight}>{meta.row.title}</RowTitle>
        {afterTitle}
      </div>
      <RowTime at={meta.row.lastActivityAt} />
    </div>
    <TaskRowMeta {...meta} />
  </>
)

/** The same in a column of a board, which is narrow: the title has two lines. */
export const TaskCardBody = ({ weight, afterTitle, ...meta }: TaskRowBodyProps) => (
  <>
    <div className={styles.cardTitle}>
      <RowTitleClamp weight={weight}>{meta.row.title}</RowTitleClamp>
      {afterTitle}
    </div>
    <TaskRowMeta {...meta} />
  </>
)
