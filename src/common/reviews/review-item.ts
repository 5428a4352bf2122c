/** Lines that somebody has commented on, or sends along as context: of a file, or of a note of the task. */
export interface ReviewItem {
  id: string
  taskId: string
  kind: 'comment' | 'context'
  /** The place it belongs to: a worktree of the task, or the note. */
  homeKey: string
  /** Empty for lines of a note. */
  worktreeId: string
  root: string | null
  /** The file's path; for a note `note:` and its id. */
  path: string
  side: 'additions' | 'deletions'
  startLine: number
  endLine: number
  quoted: readonly string[]
  /** Lines of the diff, each with its mark: `+`, `-` or a space. */
  excerpt: readonly string[] | null
  /** The revision that the diff was taken against. */
  baseRevision: string | null
  scope: 'working' | { commit: string }
  note?: { noteId: string; version: number }
  body: string
  originSessionId: string | null
  delivery: { state: 'unsent' } | { state: 'attached' | 'sent'; sessionId: string }
  sends: readonly { sessionId: string; promptId: string | null; sentAt: number }[]
  /** The oldest first. */
  replies: readonly ReviewReply[]
  /** When the item was resolved. All times are in milliseconds. */
  resolvedAt: number | null
  /** Null when the person resolved it. */
  resolvedBySessionId: string | null
  /** The person has read the replies up to this time. */
  repliesSeenAt: number | null
  /** The item is in a prompt that is being sent now. */
  sending: boolean
  sendingSessionId: string | null
  createdAt: number
  updatedAt: number
}

export interface ReviewReply {
  author: 'user' | 'agent'
  sessionId: string | null
  promptId: string | null
  body: string
  createdAt: number
}

/** A comment or a piece of context as a page or an agent writes it. */
export type NewReviewItem = Pick<
  ReviewItem,
  | 'id'
  | 'taskId'
  | 'kind'
  | 'homeKey'
  | 'worktreeId'
  | 'root'
  | 'path'
  | 'side'
  | 'startLine'
  | 'endLine'
  | 'quoted'
  | 'scope'
  | 'note'
  | 'body'
  | 'originSessionId'
> &
  Partial<Pick<ReviewItem, 'excerpt' | 'baseRevision'>> & {
    /** The session whose next prompt it goes with. */
    attachTo?: string
    /** The whole text that the lines were chosen in. Whatever has become of it since, they are found by it. */
    text?: string
  }
