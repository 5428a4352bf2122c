/*
 * Supplies the task facts that filters ask about, and builds a matcher for rows that carry no more
 * than a task id. `readQueryNames` and `placesOfTask` turn stored records into names and places,
 * and `taskFacetMatcher` combines them when a filter needs them. The matcher reads the names once
 * and remembers the facts of a task after its first row, so later changes in the database don't
 * reach it.
 */
import { textOf } from '#common/json/read.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import {
  compileFilter,
  sessionFacets,
  type SessionFilterRow,
  type TaskFacts,
  type TaskFilter,
} from '#common/task-query/match.ts'
import { distinct, readToken } from '#common/task-query/tokens.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'

type FacetTables = Pick<AppDatabase, 'listTaskGroups' | 'getRepos' | 'getTaskSummary'>

/**
 * A filter with one of these facets makes the matcher read tasks. A facet that depends on the task
 * but is missing here would be tested without its facts.
 */
const facetsOfTasks = new Set(['task', 'taskGroup', 'repo', 'branch'])

/** The names of groups and repositories, for the context of a query and of its rows. */
export function readQueryNames(db: Omit<FacetTables, 'getTaskSummary'>) {
  const repos = db.getRepos()
  // A task in an archived group therefore keeps its `groupId` but finds no name for it.
  const taskGroups = db.listTaskGroups().filter(({ archived }) => !archived)
  return {
    taskGroups,
    groupNames: new Map(taskGroups.map(({ id, name }) => [id, name])),
    repoNames: repoDisplayNames(repos),
    repoAliases: new Map(repos.map(({ id, aliases }) => [id, aliases])),
  }
}

/** The places in which a task works, or will work. */
export function placesOfTask({
  worktreeEntries,
  plannedPlaces = [],
}: TaskRecord): Pick<TaskFacts, 'repoIds' | 'branches'> {
  // Two worktrees in one repository give its id once. Entries without a branch, and plans whose
  // branch name isn't text, add nothing to `branches`.
  return {
    repoIds: distinct([...worktreeEntries, ...plannedPlaces].map(({ repoId }) => repoId)),
    branches: distinct([
      ...worktreeEntries.flatMap(({ branch }) => branch ?? []),
      ...plannedPlaces.flatMap(({ config }) => textOf(config.branchName) ?? []),
    ]),
  }
}

/** Makes a filter for rows that only name their task. Tasks are read only for filters that need them. */
export function taskFacetMatcher(
  db: FacetTables,
  filter: TaskFilter,
): { matches(row: Omit<SessionFilterRow, 'task'>, taskId: string | null): boolean } {
  const passes = compileFilter(filter)
  // `anyOf` nests its tokens two levels deep, hence `flat(2)`. A token that can't be read counts
  // as the facet '' and asks for no task.
  const needsTasks = [...filter.filters, ...(filter.anyOf ?? []).flat(2)].some((token) =>
    facetsOfTasks.has(readToken(token)?.facet ?? ''),
  )
  if (!needsTasks) return { matches: (row) => passes(sessionFacets(row, { groupNames: new Map() })) }

  const names = readQueryNames(db)
  const facts = new Map<string, TaskFacts>()
  function factsOf(id: string): TaskFacts {
    // A task that is no longer stored still yields facts, with an empty name and no places, so its
    // row isn't treated as one without a task.
    const task = db.getTaskSummary(id)
    const { repoIds, branches } = task ? placesOfTask(task) : { repoIds: [], branches: [] }
    return {
      id,
      name: task?.name ?? '',
      groupId: task?.groupId ?? undefined,
      repoIds,
      repoNames: repoIds.flatMap((repoId) => names.repoNames.get(repoId) ?? []),
      repoAliases: repoIds.flatMap((repoId) => names.repoAliases.get(repoId) ?? []),
      branches,
    }
  }
  return {
    // A null `taskId` leaves `task` undefined, which is what `no:task` looks for. Otherwise
    // `factsOf` runs once per task, on its first row.
    matches: (row, taskId) =>
      passes(sessionFacets({ ...row, task: taskId ? facts.getOrInsertComputed(taskId, factsOf) : undefined }, names)),
  }
}
