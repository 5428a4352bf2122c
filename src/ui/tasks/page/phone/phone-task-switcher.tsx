/*
 * Lists the tasks in buckets for the phone's sheet and reports the one that is pressed.
 * `useSwitcherRows` joins tasks, sessions, repositories, stages and terminals into one attention
 * model, turns that into rows and groups them by bucket. The component then applies the stored
 * folding and, for the archive, a limit on the rows shown. Folding feeds back into the data: the
 * archive is only wanted while its bucket is unfolded. Showing more first raises the limit and
 * reads another page when the loaded rows run out.
 */
import { useQuery } from '@tanstack/react-query'
import { ChevronRight, SquareTerminal } from 'lucide-react'
import { useMemo, useState } from 'react'
import { buildAttentionModel } from '#common/attention/attention-model.ts'
import { taskBuckets, trayTaskRows, type TaskBucket, type TaskRow } from '#common/attention/task-rows.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useStoredFlags } from '#ui/shell/panels/stored-flags.ts'
import { archivedTaskCountQuery } from '#ui/foundation/cache/tasks-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskStages } from '#ui/work/tasks/task-stages.ts'
import { useArchiveSearch, useKnownTasks } from '#ui/work/tasks/archive.ts'
import { mostPressing } from '../rail/rail-controls.tsx'
import { SessionStatusDot } from '../rail/session-status-dot.tsx'
import styles from '#ui/components/sheet/phone.module.css'

/**
 * The set is built from `TaskBucket`, so a misspelt bucket doesn't compile, but it is typed by
 * string so that `has` accepts the plain key from the stored flags.
 */
const foldedAtFirst: ReadonlySet<string> = new Set<TaskBucket>(['earlier', 'on-hold', 'later', 'done', 'archived'])

/**
 * One shared array for all the defaults below. A literal `[]` would be a new object at each
 * render, and the memo would recompute every time until the data is there.
 */
const none: readonly never[] = []
const rowsAtOnce = 50
const wholeArchive = { search: {}, order: 'updated' } as const

/** All tasks by what they want of the person, and those in which a terminal's program waits for an answer. */
function useSwitcherRows(withArchive: boolean) {
  // The time is a dependency of the memo, so the rows are worked out again whenever it changes,
  // even if no data did.
  const now = useNow()
  const { tasks = none } = useKnownTasks()
  const { findings, hasMore, readMore } = useArchiveSearch(wholeArchive, { isWanted: withArchive })
  const { data: sessions = none } = useAgentSessions()
  const { data: repos = none } = useRepositoryList()
  const { data: stages } = useTaskStages()
  const { data: terminals = none } = useQuery(terminalsQuery(useBackendClient()))
  const rows = useMemo(() => {
    const model = buildAttentionModel({ tasks, sessions, terminals })
    // A set of task ids, so a task with several waiting terminals counts once.
    const blocked = new Set(model.blockedTerminals.map(({ taskId }) => taskId))
    const lastObservedStages = new Map(stages?.map(({ taskId, stage }) => [taskId, stage]))
    // Stages without an explicit value are dropped rather than stored as undefined. While `stages`
    // is loading, both maps are empty.
    const explicitStages = new Map(
      stages?.flatMap(({ taskId, explicit }) => (explicit ? [[taskId, explicit] as const] : [])),
    )
    const rows = trayTaskRows({ ...model, repos, lastObservedStages, explicitStages }, now, {
      blockedTerminalTaskIds: blocked,
    })
    // Sorting comes before grouping because `Map.groupBy` keeps the order it meets, which leaves
    // each bucket in descending order of `sortStamp`. The stamps are compared as text.
    const groups = Map.groupBy(
      rows.toSorted((one, other) => other.sortStamp.localeCompare(one.sortStamp)),
      ({ bucket }) => bucket,
    )
    // A search may have found others, from much further back.
    const isRead = ({ id }: TaskRow) => !findings || findings.ids.has(id)
    // Walking `taskBuckets` fixes the order of the groups; the order of the map would depend on
    // which row came first.
    return {
      blocked,
      groups: taskBuckets.map((bucket) => {
        // A bucket without rows still gets an entry here, and the component filters it out.
        const own = groups.get(bucket) ?? []
        // Only the archive is cut down to what this search has found; until there are findings,
        // `isRead` lets every row through.
        return { bucket, rows: bucket === 'archived' ? own.filter(isRead) : own }
      }),
    }
  }, [now, tasks, sessions, repos, stages, terminals, findings])
  return { ...rows, hasMore, readMore }
}

interface PhoneTaskSwitcherProps {
  currentTaskId: string
  onPick: (taskId: string) => void
}

export function PhoneTaskSwitcher({ currentTaskId, onPick }: PhoneTaskSwitcherProps) {
  const t = useTranslation()
  const { isCollapsed, toggle } = useStoredFlags('tasks', 'inbox', (bucket) => foldedAtFirst.has(bucket))
  // A folded archive isn't wanted, so its search is off until the person unfolds the bucket.
  const { blocked, groups, hasMore, readMore } = useSwitcherRows(!isCollapsed('archived'))
  // The loaded rows may be fewer than the archive holds, so its heading shows the larger number:
  // 50 rows and a total of 130 give 130, and 50 rows with the total still at 0 give 50.
  const { data: archivedTotal = 0 } = useQuery(archivedTaskCountQuery(useBackendClient()))
  // Kept while the bucket is folded, so unfolding the archive again shows as many rows as before.
  const [shownArchived, setShownArchived] = useState(rowsAtOnce)
  return (
    <nav aria-label={t('taskDetail.phone.switchTask')}>
      {groups
        .filter(({ rows }) => rows.length > 0)
        .map(({ bucket, rows }) => {
          const isFolded = isCollapsed(bucket)
          const isArchive = bucket === 'archived'
          // Other buckets aren't cut, so their `unfolded` is as long as `rows` and the button for
          // more can't appear under them.
          const unfolded = isArchive ? rows.slice(0, shownArchived) : rows
          // A folded bucket still shows the current task if it holds it, so the person can see
          // where they are.
          const shown = isFolded ? rows.filter(({ id }) => id === currentTaskId) : unfolded
          return (
            <section key={bucket}>
              <h3 className={styles.bucket}>
                <button type="button" aria-expanded={!isFolded} onClick={() => toggle(bucket)}>
                  <ChevronRight aria-hidden size={14} />
                  {t(`taskDetail.phone.bucket.${bucket}`)}
                  <span>{isArchive ? Math.max(rows.length, archivedTotal) : rows.length}</span>
                </button>
              </h3>
              {shown.map((row) => (
                <SwitcherTaskRow
                  key={row.id}
                  row={row}
                  isCurrent={row.id === currentTaskId}
                  isBlocked={blocked.has(row.id)}
                  onPick={() => onPick(row.id)}
                />
              ))}
              {!isFolded && (unfolded.length < rows.length || (isArchive && hasMore)) && (
                <Button
                  variant="ghost"
                  size="sm"
                  onClick={() => {
                    // With 50 shown and 120 loaded, the new limit of 100 is covered and nothing is
                    // read. With 50 shown and 80 loaded, 100 reaches past the 80, so the next page
                    // is requested if there is one.
                    setShownArchived(shownArchived + rowsAtOnce)
                    if (hasMore && shownArchived + rowsAtOnce >= rows.length) void readMore()
                  }}
                >
                  {t('home.showMore')}
                </Button>
              )}
            </section>
          )
        })}
    </nav>
  )
}

interface SwitcherTaskRowProps {
  row: TaskRow
  isCurrent: boolean
  /** A program in one of its terminals waits for an answer. */
  isBlocked: boolean
  onPick: () => void
}

function SwitcherTaskRow({ row: { task, sessions, repoText }, isCurrent, isBlocked, onPick }: SwitcherTaskRowProps) {
  // Undefined when no session has anything to tell, and the row then has no dot.
  const told = mostPressing(sessions)
  return (
    <button
      type="button"
      aria-current={isCurrent || undefined}
      className={mergeClassNames(styles.row, isCurrent && styles.current)}
      onClick={onPick}
    >
      <span className={styles.rowText}>
        <span className={styles.rowName}>{task.name}</span>
        {repoText && <span className={styles.rowDetail}>{repoText}</span>}
      </span>
      {isBlocked && <SquareTerminal aria-hidden size={14} className={styles.blocked} />}
      {told && <SessionStatusDot session={told} />}
    </button>
  )
}
