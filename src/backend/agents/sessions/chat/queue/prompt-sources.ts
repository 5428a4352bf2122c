import type { SharedContextItem } from '#common/session/updates.ts'

/**
 * Sources of a prompt's context. They are read only when the prompt is written, so that the agent gets what holds then.
 */
export interface PromptContextSources {
  getSharedContext?: () => SharedContextBlock | undefined
  getTaskResources?: () => TaskResourcesBlock | undefined
  getInboxPointer?: () => InboxPointer | undefined
}

/** The task's context items, as far as the agent doesn't know them. */
export interface SharedContextBlock {
  block: string
  /** All items that the agent knows after this prompt, with their versions. */
  items: readonly (SharedContextItem & { version: number })[]
  /** The items that the block holds. */
  rendered: readonly SharedContextItem[]
  removedIds: readonly string[]
  firstTime: boolean
}

export interface TaskResourcesBlock {
  block: string
  fingerprint: string
  sections: Record<string, unknown>
}

export interface InboxPointer {
  block: string
  /** The last inbox item that the agent is told of. */
  throughId: number
  unread: number
}
