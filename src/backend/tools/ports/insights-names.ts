/*
 * Turns the ids of tasks, repositories and sessions into names to show, and lists the tasks or
 * repositories. The live database goes first; for tasks and repositories, the names kept by the
 * insights come next, and a fixed placeholder is the last resort. The insights are opened anew for
 * each lookup that needs them and may be absent.
 */
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsDatabase } from '#backend/storage/insights/database/insights-database.ts'
import {
  findDeletedEntity,
  listDeletedEntities,
  type NamedKind,
} from '#backend/storage/insights/recorders/deleted-names.ts'

export interface InsightsName {
  name: string
  /**
   * Also true for an id of which no record is found at all; `plain` and `deletedAt` are absent
   * then.
   */
  deleted: boolean
  /** The former name of a deleted repository or task that the insights remember. */
  plain?: string
  deletedAt?: number
}

type OpenInsights = () => InsightsDatabase | undefined

export const deletedSuffix = ' (deleted)'
const placeholders = { task: 'Deleted task', repo: 'Deleted repository', session: 'Deleted session' }

/** Looks up names for the insights, also those of deleted repositories and tasks, since their figures are kept. */
export function createInsightsNameLookup(db: AppDatabase, openInsights: OpenInsights) {
  function nameOf(kind: NamedKind, id: string, live: string | undefined): InsightsName {
    // Only undefined counts as missing, so an empty live name is returned as it is.
    if (live !== undefined) return { name: live, deleted: false }
    const gone = findDeletedEntity(openInsights(), kind, id)
    if (!gone) return { name: placeholders[kind], deleted: true }
    return { name: gone.name + deletedSuffix, deleted: true, plain: gone.name, deletedAt: gone.deletedAt }
  }

  return {
    task: (id: string) => nameOf('task', id, db.getTaskName(id)),
    repo: (id: string) => nameOf('repo', id, repoDisplayNames(db.getRepos()).get(id)),
    session(id: string): InsightsName {
      const session = db.getSessionMetadata(id)
      if (!session) return { name: placeholders.session, deleted: true }
      // `||` lets a blank custom label fall through to the label, and an empty label to the id.
      return { name: session.customLabel?.trim() || session.label || id, deleted: false }
    },
  }
}

export type InsightsNameLookup = ReturnType<typeof createInsightsNameLookup>

/** Lists every repository or task: first those that exist, then the deleted ones. */
export function listInsightsEntities(
  db: AppDatabase,
  openInsights: OpenInsights,
  kind: NamedKind,
): { id: string; name: string }[] {
  // The sort is stable and compares 0 with 1, so archived tasks move behind the others and each
  // group keeps its order.
  const tasks = () =>
    db
      .listTaskSummaries()
      .filter(({ name }) => name)
      .toSorted((one, other) => Number(one.status === 'archived') - Number(other.status === 'archived'))
  const live = kind === 'repo' ? repoDisplayNames(db.getRepos()) : new Map(tasks().map(({ id, name }) => [id, name]))
  // An id already listed as live is left out, so it does not appear twice.
  const deleted = listDeletedEntities(openInsights(), kind).filter(({ id }) => !live.has(id))
  return [
    ...[...live].map(([id, name]) => ({ id, name })),
    ...deleted.map(({ id, name }) => ({ id, name: name + deletedSuffix })),
  ]
}
