import { useMemo } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { useRepos } from '#ui/tasks/data/places.ts'
import { useAllTasks, useTasks } from '#ui/tasks/data/tasks.ts'
import type { PaletteTaskItem } from './ranking/rank-tasks.ts'

const noSessions: readonly SessionRecord[] = []

const bare = (reference: string) => reference.replace(/^[#!]/, '').toLowerCase()

export function paletteTaskItem(
  task: TaskSummary,
  sessions: readonly SessionRecord[],
  repoNames: ReadonlyMap<string, string>,
): PaletteTaskItem {
  const { id, name, status, prompt, updatedAt, issueLinks, prLinks, worktreeEntries } = task
  const repos = [...new Set(worktreeEntries.flatMap(({ repoId }) => repoNames.get(repoId) ?? []))]
  const branches = worktreeEntries.flatMap(({ branch }) => branch ?? [])
  const links = [...issueLinks, ...prLinks]
  const active = Math.max(Date.parse(updatedAt) || 0, ...sessions.map(lastActivityAt))
  return {
    task: { id, name, status },
    lastActivityAt: new Date(active).toISOString(),
    ...(repos.length > 0 && { repoText: repos.join(', ') }),
    sessionIds: sessions.map((session) => session.id),
    references: links.flatMap(({ identifier }) => (identifier ? [bare(identifier)] : [])),
    linkKeys: [
      ...issueLinks.map(({ url }) => linkUrlKey(url, 'issue')),
      ...prLinks.map(({ url }) => linkUrlKey(url, 'pr')),
    ],
    searchTexts: [name, prompt, ...repos, ...branches, ...links.flatMap(({ title, url }) => [title ?? '', url])]
      .filter(Boolean)
      .map(foldLetters),
  }
}

/** Tasks with what they are found by, built anew only when tasks or sessions change. `withArchive`: all that were ever there. */
export function usePaletteTasks(withArchive = false) {
  const { isPending } = useTasks()
  const { tasks } = useAllTasks(withArchive)
  const { data: sessions = noSessions } = useAgentSessions()
  const { data: repos } = useRepos()
  return useMemo(() => {
    const names = repoDisplayNames(repos ?? [])
    const byTask = Map.groupBy(sessions, ({ taskId = '' }) => taskId)
    const items = (tasks ?? []).map((task) => paletteTaskItem(task, byTask.get(task.id) ?? [], names))
    return {
      live: items.filter(({ task }) => task.status !== 'archived'),
      archived: items.filter(({ task }) => task.status === 'archived'),
      isPending,
    }
  }, [tasks, sessions, repos, isPending])
}
