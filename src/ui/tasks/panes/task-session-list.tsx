/*
 * Lists the sessions of a task that aren't archived, each as a button that hands its record to
 * `onOpen`. `sessionRowModel` turns a session into its icon, name, meta text and dot; this
 * component adds the branch as the place and one common `now`, so that the rows are reckoned from
 * the same moment.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { sessionRowModel } from '#ui/session/tips/session-rows.tsx'
import styles from './panes.module.css'

interface TaskSessionListProps {
  sessions: readonly SessionRecord[]
  resources: readonly TaskResourceRecord[]
  onOpen: (session: SessionRecord) => void
}

/** The agents of a task, and how they stand. */
export function TaskSessionList({ sessions, resources, onOpen }: TaskSessionListProps) {
  const t = useTranslation()
  const now = useNow()
  // Archived sessions go before the check for emptiness: a task with two archived sessions and no
  // others draws nothing, not a bare heading.
  const live = sessions.filter(({ archived }) => !archived)
  if (live.length === 0) return null
  /** The branch tells more than the folder, whose name can be another one's with a number. */
  const branchOf = ({ worktreeId }: SessionRecord) => {
    const place = resources.find((resource) => resource.kind === 'worktree' && resource.worktreeId === worktreeId)
    // The kind is checked again because `find` doesn't narrow the type here. A missing worktree
    // and a branch of `null` both end as `undefined`.
    return place?.kind === 'worktree' ? (place.branch ?? undefined) : undefined
  }
  return (
    <section aria-label={t('taskPreview.sessions')} className={styles.sessions}>
      <h3>{t('taskPreview.sessions')}</h3>
      <ul>
        {live.map((session) => {
          const { dot, icon, meta, name } = sessionRowModel(session, { t, now, place: branchOf(session) })
          return (
            <li key={session.id}>
              <button type="button" className={styles.sessionRow} onClick={() => onOpen(session)}>
                {icon}
                <span className={styles.sessionName}>{name}</span>
                <span className={styles.sessionMeta}>{meta}</span>
                {dot}
              </button>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
