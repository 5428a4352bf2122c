import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Which version of each context item a session was told, by item id. */
export type ToldItems = Record<string, number>

export interface ToldResources {
  fingerprint: string | null
  sections: Record<string, unknown> | null
}

/** Something that changed in what a session was told. */
export interface ToldChange<Told> {
  before: Told
  after: Told
}

/** Keeps what each session was told of its task's items. */
export interface ToldItemsStore {
  markNotified(sessionId: string, items: readonly { id: string; version: number }[]): void
  /** Puts `before` back where `after` still holds. Answers whether anything changed. */
  revertNotified(sessionId: string, before: ToldItems, after: ToldItems): boolean
}

export interface ContextDelivery {
  sharedContext?: readonly { id: string; version: number }[]
  taskResources?: { fingerprint: string; sections: Record<string, unknown> }
  /** The agent began a new conversation, so it knows nothing of what it was told before. */
  freshConversation?: boolean
  /** Resolves with false when the prompt never reached the agent. */
  written?: () => Promise<boolean>
}

export interface ContextDeliveryServices {
  database: Pick<
    AppDatabase,
    'getSessionMetadata' | 'setSessionResourcesNotifiedFingerprint' | 'setSessionResourcesNotifiedSections'
  >
  taskContext: ToldItemsStore
  events: BackendEventEmitter
  logger: ScopedLogger
}

/**
 * Records what went to an agent with a prompt, so that only changes are sent from then on. All of it is recorded before
 * the first wait.
 */
export async function recordContextDelivery(
  services: ContextDeliveryServices,
  sessionId: string,
  taskId: string | null | undefined,
  { sharedContext, taskResources, freshConversation = false, written }: ContextDelivery,
): Promise<void> {
  if (!sharedContext && !taskResources && !freshConversation) return
  const { database, taskContext, events, logger } = services
  const session = database.getSessionMetadata(sessionId)
  const told = session?.contextNotifiedItems ?? {}
  const toldResources: ToldResources = {
    fingerprint: session?.resourcesNotifiedFingerprint ?? null,
    sections: session?.resourcesNotifiedSections ?? null,
  }

  let itemsChange: ToldChange<ToldItems> | undefined
  if (taskId && (sharedContext || (freshConversation && Object.keys(told).length > 0))) {
    if (sharedContext) {
      const after = Object.fromEntries(sharedContext.map(({ id, version }) => [id, version]))
      itemsChange = { before: freshConversation ? {} : told, after }
    }
    taskContext.markNotified(sessionId, sharedContext ?? [])
    events.emit('task-context-pending-changed', { taskId })
  }

  let resourcesChange: ToldChange<ToldResources> | undefined
  if (taskResources) {
    const { fingerprint, sections } = taskResources
    const after = { fingerprint, sections }
    resourcesChange = { before: freshConversation ? { fingerprint: null, sections: null } : toldResources, after }
    storeToldResources(database, sessionId, after)
  } else if (freshConversation && (toldResources.fingerprint !== null || toldResources.sections !== null)) {
    storeToldResources(database, sessionId, { fingerprint: null, sections: null })
  }

  if (!written || (!itemsChange && !resourcesChange)) return
  try {
    if (!(await written())) takeBackContextDelivery(services, sessionId, taskId, itemsChange, resourcesChange)
  } catch (err) {
    logger.warn('could not take back a dropped context delivery', { sessionId, err })
  }
}

/** Takes back the record of a delivery that the agent never got. What was delivered since stays as it is. */
export function takeBackContextDelivery(
  { database, taskContext, events }: Omit<ContextDeliveryServices, 'logger'>,
  sessionId: string,
  taskId: string | null | undefined,
  itemsChange: ToldChange<ToldItems> | undefined,
  resourcesChange: ToldChange<ToldResources> | undefined,
): void {
  const isReverted = itemsChange && taskContext.revertNotified(sessionId, itemsChange.before, itemsChange.after)
  if (resourcesChange) {
    const current = database.getSessionMetadata(sessionId)?.resourcesNotifiedFingerprint
    if (current === resourcesChange.after.fingerprint) storeToldResources(database, sessionId, resourcesChange.before)
  }
  if (isReverted && taskId) events.emit('task-context-pending-changed', { taskId })
}

function storeToldResources(
  database: ContextDeliveryServices['database'],
  sessionId: string,
  { fingerprint, sections }: ToldResources,
) {
  database.setSessionResourcesNotifiedFingerprint(sessionId, fingerprint)
  database.setSessionResourcesNotifiedSections(sessionId, sections)
}
