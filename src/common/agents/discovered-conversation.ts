import type { ResumeSource } from '#common/session/record.ts'

/** Names a conversation in an agent program's own store. */
export interface ConversationIdentity {
  adapterId: string
  /** The program's id of it. */
  sessionId: string
  cwd: string
  /** Null: the agent's default account. */
  accountId?: string | null
  conversationScope?: string
  resumeSource?: ResumeSource
}

/** A conversation that an agent program stored, and no session of Orvane holds. */
export interface DiscoveredConversation extends ConversationIdentity {
  accountId: string | null
  /** Milliseconds. */
  lastActiveAt: number
  title?: string | null
  previewAvailable: boolean
}

export interface ResumableSessionsOptions {
  /** Milliseconds; what was last active before is left out. */
  sinceMs?: number
  limit?: number
}

/** Where a stored conversation is to go on; without a place, in its own folder. */
export interface DiscoveredResume extends ConversationIdentity {
  taskId?: string | null
  worktreeId?: string
  repoId?: string
  startedFrom?: unknown
}

/** Takes a conversation over that an agent program runs outside of Orvane. */
export interface ExternalSessionMove {
  sessionId: string
  taskId: string
  worktreeId: string
  repoId: string
  /** `fork` leaves the conversation where it is and goes on with a copy. */
  mode: 'continue-here' | 'fork'
  /** The program was at work when the person asked. */
  whileActive: boolean
  /** Absent: the account that it runs on. */
  accountId?: string | null
}
