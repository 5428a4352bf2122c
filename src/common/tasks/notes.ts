/** A note as it stands now, deleted or not. */
export interface NoteHead {
  id: string
  taskId: string
  title: string | null
  content: string
  origin: string
  version: number
  sortOrder: number
  addedBy: string
  sessionId: string | null
  addedAt: string
  updatedAt: string
  archived: boolean
  deleted: boolean
}

export interface NoteHistorySummary extends Omit<NoteHead, 'taskId' | 'content' | 'sortOrder'> {
  revisionCount: number
  lastActorKind: string | null
  lastActorSessionId: string | null
}

export interface NoteRevision {
  version: number
  title: string
  /** Empty in lists. */
  content: string
  deleted: boolean
  actorKind: string
  actorSessionId: string | null
  /** The note began with it. */
  baseline: boolean
  writtenAt: string
  /** How long the content is. */
  size: number
  /** Since the version before, only boxes were ticked or cleared. */
  checkboxOnly: boolean
}

export interface NewNote {
  /** Sent again after a lost answer, the note is there already. */
  id?: string | undefined
  content: string
  title?: string | null
}
