import type { TableContext } from '../table-context.ts'
import type { LinkKind, LinkRules } from './link-rules.ts'
import type { TaskRecord, TaskRecords } from './task-records.ts'

export interface WorktreePlace {
  repoId: string
  worktreeId: string
  /** Set to look for this task only. */
  taskId?: string
}

/** Finds tasks by where they work and by what they are linked to. */
export interface TaskLookups {
  /** Counts the tasks of repositories and groups, by their ids, with archived ones. Ids without tasks are left out. */
  countTasksOf(ids: string[]): Record<string, TaskCount>
  /**
   * The task that works at each place, without archived ones; null where there is none. Of several, the latest updated
   * one.
   */
  getTaskForEachWorktree(places: WorktreePlace[]): (TaskRecord | null)[]
  /** @uncalled */
  getTaskForWorktree(repoId: string, worktreeId: string, taskId?: string): TaskRecord | null
  /**
   * The tasks that are or were linked to each address: archived ones last, the latest updated first. An issue is also
   * found at the address to which it has moved, unless `originalAddressesOnly` is set.
   */
  getLinkedTaskHistory(
    kind: LinkKind,
    urls: string[],
    options?: { originalAddressesOnly?: boolean },
  ): Map<string, TaskRecord[]>
}

export interface TaskCount {
  count: number
  /** The name of the oldest of these tasks. */
  name: string
}

interface LinkedRow {
  taskId: string
  url: string
  provider: string
  movedToUrl: string | null
}

export function createTaskLookups(
  { db, transaction }: TableContext,
  rules: LinkRules,
  records: TaskRecords,
): TaskLookups {
  const selectBound = db.prepare<{ taskId: string; repoId: string; worktreeId: string }>(`
    SELECT tasks.id AS taskId, bound.repo_id AS repoId, bound.worktree_id AS worktreeId
    FROM task_worktrees AS bound JOIN tasks ON tasks.id = bound.task_id
    WHERE bound.worktree_id IN (SELECT value FROM json_each(?)) AND tasks.status <> 'archived'
    ORDER BY tasks.updated_at DESC, tasks.id DESC`)
  const selectTasks = records.rows.select(`
    WHERE id IN (SELECT value FROM json_each(?)) ORDER BY status = 'archived', updated_at DESC, id DESC`)
  const linked = `
    SELECT task_id AS taskId, url, provider, moved_to_url AS movedToUrl
    FROM task_links JOIN links ON links.id = task_links.link_id`
  const ofAsked = (column: string) => `${column} IN (SELECT value FROM json_each(?1))`
  const selectIssues = db.prepare<LinkedRow>(`${linked} WHERE kind = 'issue' AND links.id IN (
    SELECT id FROM links WHERE ${ofAsked('issue_key')} UNION ALL
    SELECT id FROM links WHERE ${ofAsked('moved_to_key')})`)
  const selectUnnamed = db.prepare<{ id: string; url: string; provider: string; movedToUrl: string | null }>(`
    SELECT id, url, provider, moved_to_url AS movedToUrl FROM links WHERE kind = 'issue' AND issue_key IS NULL`)
  const nameIssue = db.prepare('UPDATE links SET issue_key = ?, moved_to_key = ? WHERE id = ?')
  const selectByUrl = db.prepare<LinkedRow>(`${linked} WHERE kind = ? AND url IN (SELECT value FROM json_each(?))`)
  // The name comes from the row that has the lowest time.
  const selectCounts = db.prepare<TaskCount & { id: string }>(`
    SELECT holder AS id, count(*) AS count, name, min(created_at) FROM (
      SELECT group_id AS holder, id AS task_id FROM tasks WHERE ${ofAsked('group_id')}
      UNION SELECT repo_id, task_id FROM task_worktrees WHERE ${ofAsked('repo_id')}
      UNION SELECT repo_id, task_id FROM task_planned_places WHERE ${ofAsked('repo_id')}
    ) JOIN tasks ON tasks.id = task_id GROUP BY holder`)
  const selectUrlNotes = db.prepare<{ taskId: string; content: string }>(`
    SELECT task_id AS taskId, content FROM task_files
    WHERE kind = 'markdown' AND deleted_at IS NULL AND substr(content, 1, 4) = 'URL:'`)

  function getTaskForEachWorktree(places: WorktreePlace[]): (TaskRecord | null)[] {
    if (places.length === 0) return []
    const worktreeIds = [...new Set(places.map(({ worktreeId }) => worktreeId))]
    const bound = selectBound.all(JSON.stringify(worktreeIds))
    const found = places.map((place) =>
      bound.find(
        ({ taskId, repoId, worktreeId }) =>
          repoId === place.repoId && worktreeId === place.worktreeId && (place.taskId ?? taskId) === taskId,
      ),
    )
    const tasks = loadTasks(new Set(found.flatMap((row) => row?.taskId ?? [])))
    return found.map((row) => tasks.find(({ id }) => id === row?.taskId) ?? null)
  }

  const loadTasks = (ids: Set<string>) =>
    ids.size === 0 ? [] : records.load(selectTasks.all(JSON.stringify([...ids])))

  const issueKey = (url: string, provider?: string) => rules.issueIdentity(url, provider || undefined) ?? url

  /**
   * Stores the identity of issues that have none yet. Issues are looked up again and again, and after years there are
   * too many to parse all their addresses each time.
   */
  function nameNewIssues(): void {
    const unnamed = selectUnnamed.all()
    if (unnamed.length === 0) return
    transaction(() => {
      for (const { id, url, provider, movedToUrl } of unnamed)
        nameIssue.run(issueKey(url, provider), movedToUrl && issueKey(movedToUrl, provider), id)
    })
  }

  /** Makes a function that answers which of the given addresses an address stands for. */
  function createIssueMatcher(urls: string[]): (address: string, provider?: string) => string[] {
    const byIdentity = Map.groupBy(urls, (url) => rules.issueIdentity(url))
    byIdentity.delete(null)
    const asked = new Set(urls)
    return (address, provider) => {
      const identity = byIdentity.size > 0 ? rules.issueIdentity(address, provider || undefined) : null
      const same = identity === null ? [] : (byIdentity.get(identity) ?? [])
      return asked.has(address) ? [address, ...same] : same
    }
  }

  function findIssueTasks(urls: string[], originalAddressesOnly: boolean): [url: string, taskId: string][] {
    const match = createIssueMatcher(urls)
    nameNewIssues()
    const found = selectIssues.all(JSON.stringify(urls.map((url) => issueKey(url))))
    const links = found.flatMap(({ taskId, url, provider, movedToUrl }) => {
      const addresses = movedToUrl && !originalAddressesOnly ? [url, movedToUrl] : [url]
      return addresses.flatMap((address) => match(address, provider)).map((asked) => [asked, taskId] as const)
    })
    const notes = selectUrlNotes.all().flatMap(({ taskId, content }) => {
      const address = /^URL:\s*(\S+)/.exec(content)?.[1]
      return address ? match(address).map((asked) => [asked, taskId] as const) : []
    })
    return [...links, ...notes].map(([url, taskId]) => [url, taskId])
  }

  return {
    countTasksOf: (ids) =>
      Object.fromEntries(selectCounts.all(JSON.stringify(ids)).map(({ id, count, name }) => [id, { count, name }])),
    getTaskForEachWorktree,
    getTaskForWorktree: (repoId, worktreeId, taskId) =>
      getTaskForEachWorktree([{ repoId, worktreeId, ...(taskId !== undefined && { taskId }) }])[0]!,
    getLinkedTaskHistory(kind, urls, { originalAddressesOnly = false } = {}) {
      const asked = [...new Set(urls)]
      if (asked.length === 0) return new Map()
      const found =
        kind === 'issue'
          ? findIssueTasks(asked, originalAddressesOnly)
          : selectByUrl.all(kind, JSON.stringify(asked)).map(({ url, taskId }) => [url, taskId] as const)
      const taskIdsOf = Map.groupBy(found, ([url]) => url)
      const tasks = loadTasks(new Set(found.map(([, taskId]) => taskId)))
      return new Map(
        asked.map((url) => {
          const taskIds = new Set(taskIdsOf.get(url)?.map(([, taskId]) => taskId))
          return [url, tasks.filter(({ id }) => taskIds.has(id))]
        }),
      )
    },
  }
}
