import type { TaskPrLink, TaskSummary } from '#common/tasks/task-summary.ts'

export interface CorrelationChange {
  /** The first list: nothing is known of what was before. */
  allWorktrees: boolean
  taskIds: ReadonlySet<string>
  /** Worktrees that a changed task holds or held, or that another task owns now. */
  unpinned: ReadonlySet<string>
  changed: boolean
}

const stateKeyOf = ({ merged, state, draft }: TaskPrLink) => (merged ? 'merged' : [state, draft === true].join())

/** All of a task that correlations depend on. */
const fingerprintOf = ({ status, worktreeEntries, issueLinks, prLinks }: TaskSummary) =>
  JSON.stringify([
    status === 'archived',
    worktreeEntries
      .map(({ repoId, worktreeId, goneAt }) => [repoId, worktreeId, Boolean(goneAt)].join('\0'))
      .toSorted((one, other) => one.localeCompare(other)),
    issueLinks.map(({ url, identifier, providerId, projectName, syncedWith, movedTo }) => [
      url,
      identifier,
      providerId,
      projectName ?? null,
      syncedWith?.map(({ id }) => id).toSorted() ?? null,
      movedTo?.url ?? null,
    ]),
    prLinks.map((link) => [link.url, link.identifier, link.providerId, stateKeyOf(link), link.headBranch ?? null]),
  ])

/** A worktree belongs to the first task at work that holds it. */
function pullRequestOwnersByUrl(tasks: readonly TaskSummary[]): Map<string, string> {
  const owners = new Map<string, string>()
  for (const { id, status, worktreeEntries } of tasks) {
    for (const { worktreeId, goneAt } of worktreeEntries) {
      if (status !== 'archived' && !goneAt && !owners.has(worktreeId)) owners.set(worktreeId, id)
    }
  }
  return owners
}

const differingKeys = (one: Map<string, string>, other: Map<string, string>) =>
  new Set([...one.keys(), ...other.keys()].filter((key) => one.get(key) !== other.get(key)))

/** Compares each task list with the one before. Who holds an issue follows from the fingerprints. */
export function createCorrelationTracker(): (tasks: readonly TaskSummary[]) => CorrelationChange {
  let last: { tasks: readonly TaskSummary[]; prints: Map<string, string>; owners: Map<string, string> } | undefined
  // Most rows of a list are the very same objects as before.
  const known = new WeakMap<TaskSummary, string>()
  return (tasks) => {
    for (const task of tasks) if (!known.has(task)) known.set(task, fingerprintOf(task))
    const before = last
    last = {
      tasks,
      prints: new Map(tasks.map((task) => [task.id, known.get(task)!])),
      owners: pullRequestOwnersByUrl(tasks),
    }
    if (!before) return { allWorktrees: true, taskIds: new Set(), unpinned: new Set(), changed: true }

    const taskIds = differingKeys(before.prints, last.prints)
    const unpinned = differingKeys(before.owners, last.owners)
    for (const { id, worktreeEntries } of [...before.tasks, ...tasks]) {
      if (taskIds.has(id)) for (const { worktreeId } of worktreeEntries) unpinned.add(worktreeId)
    }
    return { allWorktrees: false, taskIds, unpinned, changed: taskIds.size + unpinned.size > 0 }
  }
}
