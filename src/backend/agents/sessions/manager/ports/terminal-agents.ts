import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { FeedObservation } from '#backend/agents/adapters/members/transcripts.ts'
import type { PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { TranscriptPass } from './transcript-feeds.ts'
import type { SessionFailure } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionError, SessionRecord } from '#common/session/record.ts'
import type { LaunchOverrides, StartSessionRequest } from '#common/session/start-request.ts'
import type { SessionState } from '#common/session/state.ts'
import type { OutgoingPrompt } from '../prompts/outgoing-prompt.ts'

/** The live object of an agent program that runs in a terminal. */
export interface TerminalAgentSession {
  readonly id: string
  readonly adapterId: string
  readonly adapterName: string
  readonly accountId: string | null
  readonly taskId?: string
  readonly repoId: string
  readonly worktreeId: string
  readonly worktreePath: string
  readonly terminalId: string
  /** The terminals whose processes may still run. There is more than one only after a stop that was not confirmed. */
  readonly ownedTerminalIds: ReadonlySet<string>
  /** The program's own id of its conversation. */
  readonly platformSessionId?: string
  readonly priorPlatformIds?: readonly string[]
  readonly nativeHookRunId?: string
  readonly conversationScope?: string
  readonly state: SessionState
  lastError?: SessionError
  lastStopReason?: string
  /** Set while a stop is under way: the end of the program is no failure then. */
  expectedExit?: 'stop'
  stoppingToSleep?: boolean
  readonly turnFailure?: SessionFailure
  readonly quietLanding: boolean
  readonly overrides: LaunchOverrides
  /** The terminal shows a worker that the agent runs in the background. */
  readonly isBackgroundAttached: boolean
  /** Whether what the program does was seen, and not only guessed. */
  readonly activityConfirmed: boolean
  /** The session waits for an answer in its terminal, or takes up its program again. */
  readonly isBlocked: boolean
  readonly processConfirmedGone: boolean
  readonly process?: ProcessIdentity
  /** The prompt that has not reached the program for certain. `written`: some of it may be on the program's line. */
  readonly retainedPrompt?: { pasteOnly: boolean; written?: boolean }
  toRecord(): SessionRecord
  markRead(): void
  markUnread(): void
  wakeForInbox(): Promise<string>
  /** How the inbox can wake the agent. `terminal`: not in the way it runs now. */
  inboxWakeStatus(): 'idle' | 'busy' | 'terminal'
  inboxWakeInFlight(): boolean
  /** Keeps what is typed from being taken for the person's, until the result is called. */
  suppressInputObserver(): () => void
}

export interface StagedSubmission {
  session: TerminalAgentSession
  payload: { prompt: string; attachments?: PromptAttachment[] }
  authoredPrompt: string
  pasteOnly: boolean
  continuation?: unknown
}

/** A message that waits until the person has cleared the terminal's input line. */
export interface HeldTerminalSend {
  senderAgentName?: string
  prompt: string
  attachmentNames: string[]
  send(): Promise<void>
  drop(): void
}

export interface TerminalLaunch {
  sessionId: string
  request: StartSessionRequest
  /** How the session gets its conversation: the first of these that applies, in this order. */
  kind: 'attach' | 'fork' | 'orbiter-reattach' | 'resume' | 'new'
  resumeHandle?: string
  attachHandle?: string
  overrides?: LaunchOverrides
  /** The first prompt. A file hands it over where the program takes one; otherwise it is staged. */
  firstPrompt?: OutgoingPrompt
  /** The state of a background worker, until it tells its own. */
  seedState?: SessionState
}

export interface TerminalSendOptions {
  attachments?: PromptAttachment[]
  promptId: string
  origin?: SessionOrigin
  /** Nobody waits for the prompt. */
  unattended?: boolean
  /** The running turn was just interrupted for this prompt. */
  afterInterrupt?: boolean
  /** Submits the prompt that is staged in the terminal: what the person wrote, and what was staged with it. */
  staged?: { authoredText: string; continuation?: unknown }
  /** The session goes on after a usage limit, for whose reset it has waited. */
  resetWait?: boolean
  /** The ids of review items that the prompt tells of. */
  reviewItems?: readonly string[]
}

export type TerminalRequestAnswer =
  | { kind: 'permission'; optionId: string }
  | { kind: 'question'; decision: Parameters<AcpAgentSession['resolveElicitation']>[1] }
  | { kind: 'plan'; decision: Parameters<AcpAgentSession['resolvePlanReview']>[1] }

/** Agent programs that run in terminals. */
export interface TerminalAgents {
  launch(launch: TerminalLaunch): Promise<TerminalAgentSession>
  /** Ends the session's program. Fails with `TerminalStopUnconfirmedError` when its end can't be proven. */
  closeOwnedTerminals(session: TerminalAgentSession, options: { force: boolean }): Promise<void>
  teardown(session: TerminalAgentSession, reason: 'stop' | 'relaunch'): Promise<void>
  /** Reports that the session's process has ended for good. */
  reportEnd(session: TerminalAgentSession): void
  emitStateChanged(session: TerminalAgentSession): void
  applyOverrides(session: TerminalAgentSession, overrides: LaunchOverrides): Promise<void>

  send(session: TerminalAgentSession, prompt: string, options: TerminalSendOptions): Promise<void>
  /** Whether the person has begun to write something in the program's input line. */
  isInputOccupied(session: TerminalAgentSession): boolean
  interrupt(session: TerminalAgentSession): Promise<void>
  /**
   * What became of a request. `unknown`: it may be one that the last back end was told of, and that its hook has not
   * repeated yet.
   */
  findRequest(session: TerminalAgentSession, requestId: string): 'open' | 'ended' | 'unknown'
  answerRequest(
    session: TerminalAgentSession,
    requestId: string,
    answer: TerminalRequestAnswer,
  ): 'answered' | 'already-decided'
  stagedPromptAhead(session: TerminalAgentSession): 'none' | 'blocking' | (string & {})
  stagesUnattendedPrompt(session: TerminalAgentSession): boolean
  deliveryPending(session: TerminalAgentSession): boolean
  firstTurnHold(sessionId: string): 'delivered' | 'held' | (string & {})
  /** The staged prompt of a session that has no live object. */
  storedPromptDelivery(sessionId: string): SessionRecord['terminalPromptDelivery']
  /** Whether a session that has no live object keeps this prompt alone, and its program never got any of it. */
  keepsUnsentPrompt(sessionId: string, promptId: string): boolean
  /** Keeps a prompt for a session whose agent can't start yet: its program gets the prompt first of all. */
  keepForStart(sessionId: string, prompt: OutgoingPrompt): void
  /**
   * Passes the staged prompt of a session that goes on as a chat to `take`, if its program never got any of it. It is
   * then no longer kept here.
   */
  handOverStagedPrompt(sessionId: string, take: (prompt: OutgoingPrompt) => void): void
  holdUnattendedSend(session: TerminalAgentSession, held: HeldTerminalSend, options: { atHead: boolean }): void
  claimStagedTerminalPrompt(sessionId: string, expectedDeliveryId: string): StagedSubmission | 'released' | undefined
  pasteStagedInput(session: TerminalAgentSession, payload: StagedSubmission['payload']): Promise<boolean>
  settleStagedSubmission(session: TerminalAgentSession, succeeded: boolean): void
  attachToTerminal(sessionId: string, attachments: PromptAttachment[]): Promise<boolean>
  prefillTerminalInput(sessionId: string, text: string): Promise<boolean>

  unconfirmedStopProof(session: TerminalAgentSession): { identity: ProcessIdentity } | undefined
  retireUnconfirmedStop(session: TerminalAgentSession, proof: { identity: ProcessIdentity }): Promise<boolean>
  /** The worker that runs the conversation in the background, if there is one. */
  findBackgroundWorker(
    session: TerminalAgentSession,
    conversationId: string,
  ): Promise<{ attachHandle: string } | undefined>
  /** What would be lost if its program ended now. */
  relaunchBlocker(session: TerminalAgentSession): string | undefined
  hasPlatformSession(adapterId: string, conversationId: string): boolean

  /* What is read in the transcript that the program writes */
  recordObservation(sessionId: string, observation: FeedObservation): void
  recordTranscriptTitle(sessionId: string, title: string): void
  recordPromptCache(sessionId: string, reading: PromptCacheReading | undefined): void
  noteTranscriptContinuation(sessionId: string, conversationId: string): void
  settleOpenPrompts(sessionId: string, pass: TranscriptPass): void

  /** Forgets all that is kept of a session; its files too, once its row is gone. */
  forgetSession(sessionId: string): void
  markSessionsForShutdown(): void
}
