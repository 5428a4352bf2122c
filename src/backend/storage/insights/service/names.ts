/*
 * Puts names in place of the ids of tasks and repositories in a metric answer. Names come from the
 * application's database first, then from the record of deleted entities, and the id stays where
 * neither has one. The given answer isn't modified.
 */
import type { MetricAnswer, MetricGroup, MetricKeyPart } from '#common/insights/metrics.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import { findDeletedEntity, type NamedKind } from '../recorders/deleted-names.ts'

/** Finds the names of tasks and repositories; undefined for deleted ones. */
export type EntityNames = Record<NamedKind, (id: string) => string | undefined>

export function createEntityNames(database: Pick<AppDatabase, 'getTaskName' | 'getRepos'>): EntityNames {
  return {
    task: (id) => database.getTaskName(id),
    repo: (id) => repoDisplayNames(database.getRepos()).get(id),
  }
}

/** Answers a copy of an answer in which tasks and repositories have their names. */
export function labelAnswer(answer: MetricAnswer, names: EntityNames, database: InsightsDatabase): MetricAnswer {
  const known = new Map<string, MetricKeyPart>()

  function nameOf({ dim, label: id }: MetricKeyPart): MetricKeyPart {
    if ((dim !== 'task' && dim !== 'repo') || id === '') return { dim, label: id }
    const key = `${dim}:${id}`
    // Groups and cells often share ids, so each is looked up once per answer.
    const named = known.get(key) ?? findName(dim, id)
    known.set(key, named)
    return named
  }
  function findName(dim: NamedKind, id: string): MetricKeyPart {
    const name = names[dim](id)
    // An empty name shows the id, but doesn't count as deleted.
    if (name !== undefined) return { dim, label: name || id }
    const deleted = findDeletedEntity(database, dim, id)
    // Marked as deleted even without a record; only the time is missing then.
    return { dim, label: deleted?.name ?? id, deleted: true, ...(deleted && { deletedAt: deleted.deletedAt }) }
  }
  const label = <Group extends MetricGroup>(group: Group): Group => {
    const parts = group.parts?.map(nameOf)
    // The group's own label is rebuilt only if a part got another label; otherwise it stays as the
    // metric gave it.
    const isNamed = parts?.some((part, index) => part.label !== group.parts![index]!.label)
    return { ...group, parts, ...(isNamed && { label: parts!.map((part) => part.label).join(' · ') }) }
  }

  const { groups, cells } = answer
  return { ...answer, ...(groups && { groups: groups.map(label) }), ...(cells && { cells: cells.map(label) }) }
}
