/*
 * Turns tasks, sessions and repositories into the items that the palette ranks. `usePaletteTasks`
 * joins the open tasks with their sessions here, while `useArchivedPaletteTasks` takes tasks that
 * are already ranked, along with their session ids. Both pass through `paletteTaskItem`, so live
 * and archived tasks can be ranked and shown alike.
 */
import { useMemo } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { paletteTaskItem } from '#common/task-query/rank-tasks.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { useRankedArchive } from '#ui/work/tasks/archive.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'

/**
 * Shared empty lists, so that the defaults are the same object in each render. A new `[]` each
 * time would make `useMemo` below build the items again and again.
 */
const noSessions: readonly SessionRecord[] = []
const noTasks: readonly TaskSummary[] = []

/** Open tasks with what they are found by, built anew only when tasks or sessions change. */
export function usePaletteTasks() {
  const { data: tasks = noTasks, isPending } = useTasks()
  const { data: sessions = noSessions } = useAgentSessions()
  const { data: repos } = useRepositoryList()
  return useMemo(() => {
    const names = repoDisplayNames(repos ?? [])
    // Sessions without a task end up under the empty id, so they don't mix with those of a task.
    const byTask = Map.groupBy(sessions, ({ taskId = '' }) => taskId)
    const live = tasks
      .filter(({ status }) => status !== 'archived')
      .map((task) => {
        const own = byTask.get(task.id) ?? noSessions
        // The leading 0 covers a task without sessions, as `Math.max()` of nothing is `-Infinity`.
        const activeAt = Math.max(0, ...own.map(lastActivityAt))
        return paletteTaskItem(task, { sessionIds: own.map(({ id }) => id), activeAt }, names)
      })
    return { live, isPending }
  }, [tasks, sessions, repos, isPending])
}

/** The archived tasks that fit a text best, as the back end ranks them. `uses`: how often each was chosen. */
export function useArchivedPaletteTasks(
  query: string,
  linkedKey: string | undefined,
  uses: ReadonlyMap<string, number>,
) {
  // The use counts also hold commands, whose keys begin otherwise. Only those of tasks mean
  // something to the archive.
  const { ranked, isPending } = useRankedArchive({
    query: query.trim(),
    linkedKey,
    uses: Object.fromEntries([...uses].filter(([key]) => key.startsWith('task:'))),
  })
  const { data: repos } = useRepositoryList()
  const archived = useMemo(() => {
    const names = repoDisplayNames(repos ?? [])
    return ranked.tasks.map((task) =>
      paletteTaskItem(task, { sessionIds: ranked.sessionIds[task.id] ?? [], activeAt: 0 }, names),
    )
  }, [ranked, repos])
  return { archived, moreArchived: ranked.more, isPending }
}
