import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskRelation } from '#common/tasks/task-summary.ts'

export type RequestedRelation = TaskRelation['relation']

/** A link between two tasks as it is stored: from parent to sub-task, from a task to the one that follows it. */
export interface TaskRelationEdge {
  fromId: string
  toId: string
  kind: 'subtask' | 'follow-up' | 'related'
}

/**
 * The stored link that makes `taskId` what is requested of `otherId`. For a link without a direction, `firstEnd` is the
 * task that is stored first.
 */
export function taskRelationEdge(
  taskId: string,
  otherId: string,
  requested: RequestedRelation,
  firstEnd: string = taskId,
): TaskRelationEdge {
  switch (requested) {
    case 'subtask-of':
      return { fromId: otherId, toId: taskId, kind: 'subtask' }
    case 'parent-of':
      return { fromId: taskId, toId: otherId, kind: 'subtask' }
    case 'follow-up-of':
      return { fromId: otherId, toId: taskId, kind: 'follow-up' }
    case 'followed-up-by':
      return { fromId: taskId, toId: otherId, kind: 'follow-up' }
    case 'related-to':
      if (firstEnd !== taskId && firstEnd !== otherId) {
        throw new Error('The first end of an undirected link must be one of its two ends.')
      }
      return { fromId: firstEnd, toId: firstEnd === taskId ? otherId : taskId, kind: 'related' }
  }
}

export interface RelatedTask {
  otherId: string
  otherName: string
  /** What the other task is to this one: `subtask-of` means that the other is the sub-task. */
  phrase: string
}

const phrasesOfKind: Record<string, [otherIsSecondEnd: string, otherIsFirstEnd: string]> = {
  subtask: ['subtask-of', 'parent-of'],
  'follow-up': ['follow-up-of', 'followed-up-by'],
  related: ['related-to', 'related-to'],
}
/** Phrases of a link that only records which of two tasks has created the other. */
const creationPhrases = ['created-by', 'creator-of'] as const

export function relatedTasksOf(
  database: Pick<AppDatabase, 'taskRelationships' | 'familyAdoptions' | 'getTaskName'>,
  taskId: string,
): RelatedTask[] {
  const related = database.taskRelationships.listFor(taskId).map(({ otherId, otherName, record }): RelatedTask => {
    const [secondEnd, firstEnd] = phrasesOfKind[record.kind ?? ''] ?? creationPhrases
    return { otherId, otherName, phrase: record.fromId === taskId ? secondEnd : firstEnd }
  })
  const listed = new Set([taskId, ...related.map(({ otherId }) => otherId)])
  for (const { taskId: adoptedId, adopterTaskId } of database.familyAdoptions.forTask(taskId)) {
    if (adopterTaskId === null) continue
    const isAdopter = adopterTaskId === taskId
    const otherId = isAdopter ? adoptedId : adopterTaskId
    const otherName = listed.has(otherId) ? undefined : database.getTaskName(otherId)
    if (otherName === undefined) continue
    listed.add(otherId)
    related.push({ otherId, otherName, phrase: isAdopter ? 'adopted-by' : 'adopter-of' })
  }
  return related
}
