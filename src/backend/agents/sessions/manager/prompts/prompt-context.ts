import type {
  PromptContextSources,
  SharedContextBlock,
  TaskResourcesBlock,
} from '#backend/agents/sessions/chat/queue/prompt-sources.ts'
import { renderContextItemsBlock } from '#backend/agents/sessions/context/context-items.ts'
import { repoMetaOf } from '#backend/agents/sessions/context/task-context.ts'
import { relatedTasksOf } from '#backend/agents/sessions/context/task-relations.ts'
import {
  renderTaskResourcesBlock,
  taskResourcesFingerprint,
  taskResourceSections,
} from '#backend/agents/sessions/context/task-resources.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { readsOrvaneReferences } from './references.ts'

/** What every prompt of a session is told beside its text, as it is when the prompt is written. */
export const promptContextOf = (room: PromptsRoom, id: string, text?: string): PromptContextSources => ({
  getSharedContext: () => buildSharedContextBlock(room, id, { inPrompt: itemsSaidBy(room, id, text) }),
  getTaskResources: () => buildTaskResourcesBlock(room, id),
  getInboxPointer: () => room.inbox.pointerFor(id),
})

/**
 * The items that the prompt's own text says already: the first prompt of a launch is the task's own, and the agent must
 * not read it twice.
 */
function itemsSaidBy({ db }: PromptsRoom, id: string, text: string | undefined): Set<string> {
  const taskId = text && db.getSessionMetadata(id)?.taskId
  const said = taskId
    ? db.listTaskFiles(taskId).filter(({ origin, content }) => origin === 'prompt' && content === text)
    : []
  return new Set(said.map((item) => item.id))
}

export interface LeftOutItems {
  /** Items that the prompt itself says, so that the agent knows them. */
  inPrompt?: ReadonlySet<string>
  /** Items that the agent must not know yet. */
  withheld?: ReadonlySet<string>
}

/** The items of the session's task that its agent doesn't know as they are now. */
export function buildSharedContextBlock(
  room: PromptsRoom,
  id: string,
  { inPrompt, withheld }: LeftOutItems = {},
): SharedContextBlock | undefined {
  const { db } = room
  const row = db.getSessionMetadata(id)
  const task = row?.taskId ? db.getTask(row.taskId) : undefined
  if (!row || !task || row.taskContext === false) return undefined
  const told = row.contextNotifiedItems
  const toldIds = Object.keys(told)
  const firstTime = toldIds.length === 0
  const changed = task.contextItems.filter(({ id: itemId, version }) => told[itemId] !== version)
  const removedIds = toldIds.filter((itemId) => !task.contextItems.some((item) => item.id === itemId))
  if (changed.length === 0 && removedIds.length === 0) return undefined

  const rendered = changed.filter((item) => !inPrompt?.has(item.id) && !withheld?.has(item.id))
  const delivery = readsOrvaneReferences(room, id) ? 'reference' : 'inline'
  return {
    block: renderContextItemsBlock(rendered, removedIds, firstTime, delivery),
    items: task.contextItems.filter((item) => !withheld?.has(item.id)).map(toShared),
    rendered: rendered.map(toShared),
    removedIds,
    firstTime,
  }
}

const toShared = <Item extends { title?: string | null }>(item: Item) => ({ ...item, title: item.title ?? '' })

/**
 * The block on the places, files and links of the session's task, if they have changed since the agent was last told.
 */
export function buildTaskResourcesBlock(
  { db, listTaskResources }: PromptsRoom,
  id: string,
): TaskResourcesBlock | undefined {
  const row = db.getSessionMetadata(id)
  if (!row?.taskId) return undefined
  const resources = listTaskResources(row.taskId)
  const repoMeta = repoMetaOf(db)
  const relations = { relatedTasks: relatedTasksOf(db, row.taskId) }
  const sections = taskResourceSections(resources, repoMeta, relations, db.listTaskPlannedPlaces(row.taskId))
  const fingerprint = taskResourcesFingerprint(sections)
  const firstTime = row.resourcesNotifiedFingerprint === undefined
  const told = row.resourcesNotifiedFingerprint ?? fingerprintOfNothing
  if (fingerprint === told) return undefined
  const block = renderTaskResourcesBlock(resources, firstTime, repoMeta, relations)
  return { block, fingerprint, sections: { ...sections } }
}

/** The fingerprint of a task that has nothing, which is no news to an agent that was told of nothing. */
const fingerprintOfNothing = taskResourcesFingerprint(taskResourceSections([], new Map(), { relatedTasks: [] }))
