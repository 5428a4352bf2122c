import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from './attachments.ts'
import type { SessionStrategy } from './state.ts'

/** What a launch sets aside from the agent's own defaults. */
export interface LaunchOverrides {
  modelId?: string
  modeId?: string
  /** Option id to value, applied while the agent runs. */
  configOverrides?: Record<string, string | boolean>
  /** Option id to value, applied when the agent starts. */
  launchConfigOverrides?: Record<string, string | boolean>
  /** Server name to switch. */
  mcpServers?: Record<string, boolean>
}

/** The saved preset from which a session has its picks. */
export interface SessionPreset {
  id: string
  /** What the preset held at that time. */
  applied: LaunchOverrides
  /** Something else was picked since. */
  edited?: boolean
}

export interface StartSessionRequest {
  adapterId: string
  /** Null or absent: the agent's default account. */
  accountId?: string | null
  strategy?: SessionStrategy
  overrides?: LaunchOverrides
  preset?: SessionPreset
  /** Chosen by the caller; a random UUID. */
  sessionId?: string
  initialPrompt?: string
  initialPromptId?: string
  attachments?: PromptAttachment[]
  taskId?: string | null
  repoId?: string
  worktreeId?: string
  worktreePath?: string
  scope?: 'panel'
  /** False: the session gets no task context blocks. */
  taskContext?: boolean
  origin?: 'from-session' | 'manual-sibling' | (string & {})
  sourceSessionId?: string
  sourceLastSeq?: number
  sourceEpoch?: string
  initialPromptOrigin?: SessionOrigin
  composerFirstTurn?: boolean
  reviewItemIds?: string[]
  firstTurnReviewItemIds?: string[]
  startedFrom?: { surface: string }
  launchKey?: string
  startedBySessionId?: string
  startedAs?: string
  startReason?: string
  forkedFromSessionId?: string
  forkAddedBy?: string
}

/** A start whose agent failed still has a session; its record then tells what went wrong. */
export interface StartSessionResult {
  sessionId: string
  promptDelivered?: boolean
  /** The first prompt is held and will be delivered later. */
  promptRetained?: boolean
  /** Staged attachments that were gone. */
  stagedMissing?: string[]
}
