import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { PlanDecision } from '#backend/agents/adapters/members/chat.ts'
import type { UsageSnapshot } from '#common/agents/usage.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PromptDroppedUpdate, SessionUpdate } from '#common/session/updates.ts'
import type { ElicitationAnswers } from '../content/elicitation.ts'
import type { NativeHookRunChange, NativeHookRunEvent } from '../tracking/native-hook-runs.ts'
import type { CapabilitiesSnapshot } from './capabilities-snapshot.ts'
import type { EarlyDelivery, TransferredPrompt } from './queued-prompt.ts'
import type { PromptContextSources } from './prompt-sources.ts'
import type { ChatLaunchOptions } from './session-launch.ts'
import { ChatSession } from './state.ts'

export interface SendPromptOptions extends PromptContextSources {
  /** Chosen by the page that sends it. */
  promptId?: string
  origin?: SessionOrigin
  attachments?: PromptAttachment[]
  /** Only points the agent at its inbox. */
  inboxWake?: boolean
  limitContinue?: boolean
  limitResent?: boolean
  limitResends?: number
  turnRetry?: { attempt: number }
  /** What the session shows of its last turn stays until the prompt is sent. */
  deferSettledStateReset?: boolean
}

export interface SentPrompt {
  promptId: string
  /** It waits in the queue. */
  parked: boolean
  /** Settles once its fate is known: at its delivery, however long its turn then takes. */
  delivery: Promise<EarlyDelivery>
  /** Completes with the end of its turn. */
  settled: Promise<EarlyDelivery>
}

export interface InterruptOptions extends Omit<SendPromptOptions, 'attachments'> {
  onAccepted?(): void
  onSettled?(delivery: EarlyDelivery): void
  onFailed?(error: unknown): void
}

export interface TerminateOptions {
  /** Doesn't wait for the agent to end by itself. */
  immediate?: boolean
  /** Nobody is told of the change of state. */
  silent?: boolean
  /** The queued prompts stay stored for the next launch. */
  retainQueue?: boolean
  /** The session ends as `disconnected` instead of `terminated`. */
  asDisconnected?: boolean
  /** The back end itself is about to end. */
  processExiting?: boolean
}

export type PlanUsageReading =
  | { kind: 'unsupported' | 'failed' | 'unreadable' | 'none' }
  | { kind: 'reading'; reading: UsageSnapshot }

export type ElicitationDecision =
  | { kind: 'cancel' }
  | { kind: 'decline' }
  | { kind: 'answer'; answers: ElicitationAnswers }

/** The live object of one chat session. The session manager makes it, keeps it and is told what becomes of it. */
export abstract class AcpAgentSession extends ChatSession {
  /* Start and end */

  abstract initialize(adapter: AgentAdapter, options?: ChatLaunchOptions): Promise<void>
  abstract terminate(options?: TerminateOptions): Promise<void>
  abstract detachOrbiter(): Promise<void>
  abstract stopOrbiter(options?: { retainQueue?: boolean; silent?: boolean }): Promise<void>
  abstract callAuthenticate(methodId: string, meta?: Record<string, unknown>): Promise<void>
  abstract parkMcpForDrain(): Promise<{ callerId: string; outcome: 'refused' | 'held' | 'unconfirmed' } | undefined>

  /* Prompts */

  abstract sendPrompt(text: string, options?: SendPromptOptions): SentPrompt
  abstract interruptAndSend(text: string, attachments: PromptAttachment[], options?: InterruptOptions): Promise<void>
  abstract cancel(options?: { by?: string }): Promise<void>
  abstract extractQueuedPrompts(): TransferredPrompt[]
  abstract retireHeldPrompts(
    restoreId: string,
    promptIds: string[],
    store: (rows: { update: PromptDroppedUpdate; at: string }[]) => void,
  ): void
  /** Sends a held batch again. */
  abstract resendHeldPrompts(restoreId: string): void
  abstract dropPrompt(promptId: string, reason: string): boolean
  abstract hasParkedPrompts(): boolean
  abstract applyQuotaHold(hold: QuotaHold): void
  abstract releaseQuotaHold(options?: { onReset?: boolean; reason?: string }): void
  abstract inboxWakeState(): 'closed' | 'starting' | 'idle' | 'busy'
  abstract inboxWakeAfterFailure(): 'closed' | 'idle' | 'busy'

  /* Questions of the agent */

  abstract hasPendingPermission(): boolean
  /** False when the request is no longer open or never offered the option. */
  abstract resolvePermission(requestId: string, optionId: string): boolean
  abstract resolveElicitation(requestId: string, decision: ElicitationDecision): boolean
  abstract resolvePlanReview(requestId: string, decision: PlanDecision): boolean

  /* Modes, models, options and MCP servers */

  abstract setMode(modeId: string): Promise<void>
  abstract setConfigOption(optionId: string, value: string | boolean): Promise<void>
  abstract getCapabilitiesSnapshot(): CapabilitiesSnapshot
  abstract waitForAvailableCommandsUpdate(ms: number): Promise<void>
  abstract setMcpSwitches(switches: Readonly<Record<string, boolean>>): void
  /** False when the agent can't take changed MCP servers while it runs. */
  abstract reapplyMcp(fallback: () => void): boolean
  abstract hasWorkspaceMcp(): boolean

  /* What others see of it */

  abstract toRecord(): SessionRecord
  abstract getAcpSessionId(): string | undefined
  abstract hasAgentProcess(): boolean
  abstract agentProcessStartedAt(): number | undefined
  abstract markRead(): void
  abstract markUnread(): void
  abstract recordUpdate(update: SessionUpdate, at?: string): void
  abstract markPublishedArtifact(url: string): void
  abstract unmarkPublishedArtifact(url: string): void
  abstract tryFetchTitle(): Promise<boolean>
  abstract readPlanUsage(options?: { now?: number }): Promise<PlanUsageReading>

  /* The stored log */

  abstract readonly epoch: string
  /** The stream goes on in the numbering of the stored log. */
  abstract readonly isDurableEpoch: boolean
  abstract readonly canPersistHistory: boolean
  abstract disableHistoryPersistence(): void
  abstract breakDurableEpoch(): boolean

  /* Work that outlives a turn */

  abstract flagHeldTurnForShutdown(): void
  abstract probe(): Promise<'alive' | 'dead' | 'unknown'>
  abstract hasBackgroundWork(): boolean
  abstract probeableOutputPaths(): string[]
  abstract reconcileDeferredWork(
    checker: { check(path: string): Promise<'live' | 'done' | 'unknown'> },
    now?: number,
  ): Promise<void>
  abstract noteSubagentHook(
    child: { adapterId: string; adapterName: string },
    event: NativeHookRunEvent,
  ): NativeHookRunChange
  abstract runSubagentStop(
    toolCallId: string,
    sendStopMessage: () => void,
  ): Promise<{ outcome: 'requested' | 'stopped' | 'not-running' }>
  abstract keepAwakeForIdleCompaction(now: number): Promise<boolean>
  abstract hasScheduledWork(): Promise<boolean>
}
