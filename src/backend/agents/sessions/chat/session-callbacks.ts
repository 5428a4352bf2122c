import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionError } from '#common/session/record.ts'
import type { ModeLowering } from '#backend/agents/launch/caps/lowering.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import type { NativeHookRun } from '#backend/agents/sessions/tracking/native-hook-runs.ts'
import type { UpdateStamp } from '#backend/agents/sessions/update-log/session-update-log.ts'
import type { QueuedPromptEntry } from './queue/queued-prompt.ts'
import type { ChatSession } from './state.ts'

/** How a chat session reports to the session manager. */
export interface ChatSessionCallbacks {
  /** Answers the agent as it is set up by the time that it may start; fails when it can't. */
  admitLaunch(session: ChatSession): Promise<AgentAdapter>
  /** Whether the next turn may begin, with these prompts. When it has to wait, `onTurn` is called once it may ask again. */
  mayBeginTurn(session: ChatSession, prompts: readonly QueuedPromptEntry[], onTurn: () => unknown): boolean
  /** Called when the state has changed, or something else that the session's record shows. */
  onStateChange(session: ChatSession): void
  /** Called once for each entry of the stream, in order. `stored`: the entry is in the stored log already. */
  onUpdate(sessionId: string, update: SessionUpdate, stamp: UpdateStamp & { stored: boolean }): void
  /** Called when the agent began a new conversation. `unwritten`: there never was an earlier one. */
  onFreshConversation(sessionId: string, unwritten: boolean): void
  /** Called when the agent goes on in a new conversation, under the same session. */
  onConversationReplaced(session: ChatSession, formerId: string): void
  /** Called when the user has allowed something for the rest of the session. */
  onAllowed(session: ChatSession): void
  /** Called when an answer of the user has brought the agent into this mode. */
  onModeAnswered(session: ChatSession, modeId: string): void
  /** Called with what the agent was told beside a prompt. From here on it is told only of changes. */
  onContextDelivered(sessionId: string, delivered: ContextDelivery): void
  onAuthFailure(adapterId: string, accountId: string | null, agentMessage: string | undefined, generation: number): void
  /**
   * Called when the agent writes a file. The paths are relative to the worktree, of the file itself and as the agent
   * gave it; null outside of the worktree.
   */
  onFileWrite(session: ChatSession, realPath: string | null, givenPath: string | null): void
  onPublishedPr(session: ChatSession, notice: PublishedCodeChange): void
  onLimitTurnSettled(session: ChatSession, cutoff: LimitCutoff, options: { continueDeclined: boolean }): void
  onModeLoweringFailed(report: ModeLoweringReport): void
  onSubagentRunEnded(session: ChatSession, run: NativeHookRun): void
  onHostProcessStarted(sessionId: string): void
  /** Called with a person's message to a sub-agent that can't be delivered, and that is kept nowhere else. */
  onSubagentMessageLost(sessionId: string, text: string): void
  /** Called when a prompt waits for a usage limit, or no longer does. */
  onQuotaHoldChange(sessionId: string, promptId: string, change: QuotaHoldChange): void
  /** Called when the link to the Orbiter broke. The agent may run on, for a new object that is attached to it. */
  onLinkLost(session: ChatSession): void
  /** Whether the agent is to go on by itself once a usage limit has reset. */
  continuesAfterLimit(session: ChatSession): boolean
  /**
   * Called when a turn has failed. `resting`: nothing else is queued, so the session waits for what the manager does.
   */
  onTurnFailed(session: ChatSession, failure: FailedTurn): void
}

/** A pull request that the agent's program says it has published. */
export interface PublishedCodeChange {
  provider: string
  url: string
  repo: string
  identifier: string
}

/** A turn that ended because the account has used up its plan. */
export interface LimitCutoff {
  /** When the turn ended, in milliseconds. */
  at: number
  accountId: string | null
  producedOutput: boolean
  /** The same prompt waits in the queue again. */
  requeued: boolean
  promptText: string
  attachments?: PromptAttachment[]
  origin?: SessionOrigin
  /** The turn was itself the continuation after an earlier limit. */
  continuation: boolean
  resent?: true
  limitResends?: number
}

export type QuotaHoldChange =
  | { change: 'held'; releaseAt: number | null }
  | { change: 'released'; cause: 'reset' | 'manual' | 'delivered' | 'dropped' | (string & {}) }

export interface FailedTurn {
  error: SessionFailure
  promptId?: string
  resting: boolean
}

/** The error that a session rests on. */
export interface SessionFailure extends Pick<SessionError, 'hostCode' | 'modelRoute'> {
  code?: string
  message: string
}

export interface ModeLoweringReport {
  adapterId: string
  strategy: 'acp'
  phase: string
  reason: 'no_allowed_mode' | 'rpc_rejected'
  fromModeId: string
  toModeId: string | null
  maxLevel: ModeLowering['level']
}
