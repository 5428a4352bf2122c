/*
 * Draws the list at the side: launches under way first, then sessions and tasks without a session,
 * mixed and newest first. Sessions and tasks come from two queries and are joined by task id into
 * plain rows, which are then cut to a growing count. Rows are links and hold no selection of their
 * own; the one on screen is known by comparing its id with `shownId`. The clock is read inside the
 * rows, so ages can move on without building the list again.
 */
import { Link } from '@tanstack/react-router'
import { memo, useMemo, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { baseName } from '#common/text/base-name.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { sessionWaitReason, sessionWaitText } from '#ui/session/view/status/attention.ts'
import { lastActivityAt, needsUser } from '#ui/session/view/status/session-facts.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import type { PendingLaunch } from '#ui/tasks/launch/pending-launch.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import styles from './session-list.module.css'
import { useSessions, useTasks, wroteAt } from './sessions.ts'

/**
 * Both the first count and the step of the button. With 250 rows it shows 100, then 200, then all
 * of them, and the button goes once the count reaches the number of rows.
 */
const rowsAtOnce = 100

/**
 * `id` is the session's id, or the task's when there is no session; `shownId` follows the same
 * rule. A row without `session` has a `task`, and the list relies on that when it picks the row
 * component.
 */
interface Row {
  id: string
  at: string
  session?: SessionRecord
  task?: TaskSummary | undefined
}

/** Every session, and every task that has none yet. */
function listRows(sessions: readonly SessionRecord[], tasks: readonly TaskSummary[]): Row[] {
  // A map and a set keep the join to one pass over each list, instead of a search through the
  // tasks for every session.
  const tasksById = new Map(tasks.map((task) => [task.id, task]))
  // Built from the sessions passed in, and those leave out archived ones. An active task whose
  // sessions were all put away thus gets a row of its own again.
  const started = new Set(sessions.map(({ taskId }) => taskId))
  // The times are compared as text. For 'b' against 'a' the result is 0 - 1 = -1, so the later one
  // comes first. Equal times give 0 and keep their order, sessions before tasks.
  return [
    ...sessions.map((session) => ({
      id: session.id,
      at: wroteAt(session),
      session,
      task: tasksById.get(session.taskId ?? ''),
    })),
    ...tasks
      .filter(({ id, status }) => status === 'active' && !started.has(id))
      .map((task) => ({ id: task.id, at: task.createdAt, task })),
  ].sort((one, other) => Number(one.at < other.at) - Number(one.at > other.at))
}

/** `shownId`: of the session on screen, or of a task that has none. */
export function SessionList({ shownId }: { shownId: string | undefined }) {
  const t = useTranslation()
  const { data: sessions, error } = useSessions()
  const { data: tasks } = useTasks()
  const launches = usePendingLaunches()
  const [count, setCount] = useState(rowsAtOnce)
  // Stays undefined until the sessions are there, which keeps loading apart from an empty list.
  // Tasks are not waited for: until they come, sessions show under their own label and tasks have
  // no rows.
  const rows = useMemo(() => sessions && listRows(sessions, tasks ?? []), [sessions, tasks])
  // Checked before the rows, so a failed query shows its message even when older sessions are
  // still in the cache.
  if (error)
    return (
      <p role="alert" className={styles.note}>
        {error.message}
      </p>
    )
  if (!rows) return null
  // Launches count too; otherwise the note about having no sessions would hide a first task that
  // is just being prepared. They are drawn above the rows and are not part of `count`.
  if (rows.length + launches.length === 0) return <p className={styles.note}>{t('start.noSessions')}</p>
  return (
    <ul className={styles.list}>
      {launches.map(({ launch }) => (
        <li key={launch.taskId}>
          <LaunchRow launch={launch} isShown={launch.taskId === shownId} />
        </li>
      ))}
      {rows.slice(0, count).map(({ id, session, task }) => (
        <li key={id}>
          {session ? (
            <SessionRow session={session} taskName={task?.name} isShown={id === shownId} />
          ) : (
            <TaskRow task={task!} isShown={id === shownId} />
          )}
        </li>
      ))}
      {rows.length > count && (
        <li>
          <Button variant="ghost" size="sm" onClick={() => setCount(count + rowsAtOnce)}>
            {t('start.showMore')}
          </Button>
        </li>
      )}
    </ul>
  )
}

/**
 * `taskName` is undefined for a session without a task and while the tasks load. The title is then
 * the session's own label.
 */
interface SessionRowProps {
  session: SessionRecord
  taskName: string | undefined
  isShown: boolean
}

/**
 * The age shown comes from `lastActivityAt`, while the list is sorted by `wroteAt`. Ages down the
 * list therefore need not rise in order, and a busy agent does not move its row.
 */
const SessionRow = memo(function SessionRow({ session, taskName, isShown }: SessionRowProps) {
  const t = useTranslation()
  const now = useNow()
  const { adapterName, id, label, taskId, worktreePath } = session
  const { pulse, tone } = sessionStatusDot(session)
  // What the session waits for from the person takes the place of the agent's state, so the row
  // shows one of the two and not both.
  const state = needsUser(session) ? sessionWaitText(sessionWaitReason(session), t) : agentStateLabel(t, session, now)
  // A session of a task opens on the task's page, any other on the dashboard; both carry its id in
  // the search. `as const` keeps the paths literal, which the router's typed links need.
  const target = taskId
    ? ({ to: '/task-detail/$taskId', params: { taskId } } as const)
    : ({ to: '/dashboard' } as const)
  return (
    <Link
      {...target}
      search={{ session: id }}
      data-shown={isShown || undefined}
      className={mergeClassNames(styles.row, tone && styles[tone])}
    >
      <RowTitle title={taskName ?? label} at={lastActivityAt(session)} />
      <span className={styles.about}>
        <StatusDot aria-hidden size="sm" pulse={pulse} className={styles.dot} />
        <span className={styles.state}>{state}</span>
        <span className={styles.place}>
          · {adapterName} · {taskId ? t('start.task.label') : baseName(worktreePath)}
        </span>
      </span>
    </Link>
  )
})

/**
 * Keyed and marked by task id, as there is no session to name yet. The dot pulses in every phase
 * but 'failed', and the text splits the phases the same way.
 */
function LaunchRow({ launch: { taskId, taskName, phase }, isShown }: { launch: PendingLaunch; isShown: boolean }) {
  const t = useTranslation()
  return (
    <Link to="/task-detail/$taskId" params={{ taskId }} data-shown={isShown || undefined} className={styles.row}>
      <TruncationTooltip content={taskName}>
        <span className={styles.title}>{taskName}</span>
      </TruncationTooltip>
      <span className={styles.about}>
        <StatusDot aria-hidden size="sm" pulse={phase.kind !== 'failed'} className={styles.dot} />
        <span className={styles.state}>
          {t(
            phase.kind === 'failed'
              ? 'taskComposer.pendingLaunch.pillFailed'
              : 'taskComposer.pendingLaunch.pillPreparing',
          )}
        </span>
      </span>
    </Link>
  )
}

/**
 * Links without a session in the search, so the task's page decides what to show.
 */
const TaskRow = memo(function TaskRow({ task, isShown }: { task: TaskSummary; isShown: boolean }) {
  const t = useTranslation()
  return (
    <Link
      to="/task-detail/$taskId"
      params={{ taskId: task.id }}
      data-shown={isShown || undefined}
      className={styles.row}
    >
      <RowTitle title={task.name} at={Date.parse(task.createdAt)} />
      <span className={styles.about}>
        <StatusDot aria-hidden size="sm" className={styles.dot} />
        <span className={styles.state}>
          {t((task.notStarted ?? task.hasLaunchSession) ? 'start.task.notStarted' : 'start.task.label')}
        </span>
      </span>
    </Link>
  )
})

/**
 * Takes `at` in milliseconds, hence the parsing of `createdAt` in the task row. The text key is
 * built from the unit, so every unit that `relativeAge` can return needs a matching `time.…Short`
 * entry; 'now' has its own text and no count.
 */
function RowTitle({ title, at }: { title: string; at: number }) {
  const t = useTranslation()
  const { count, unit } = relativeAge(at, useNow())
  return (
    <>
      <TruncationTooltip content={title}>
        <span className={styles.title}>{title}</span>
      </TruncationTooltip>
      <span className={styles.age}>{unit === 'now' ? t('time.justNowShort') : t(`time.${unit}Short`, { count })}</span>
    </>
  )
}
