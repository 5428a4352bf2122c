import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { SessionError, SessionRecord } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionState } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionFailure } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { HeldTerminalSend, TerminalAgentSession } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { BackgroundWorkTracker } from '#backend/agents/sessions/tracking/background-work.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { BindTurns } from './binding/bind-turns.ts'
import { IdleTeammates } from './hooks/idle-teammates.ts'
import { readRetainedPrompt, type RetainedPrompt } from './input/retained-prompt.ts'
import { createFolderPlacement, type FolderPlacement } from './observed/folder-placement.ts'
import type { TerminalAgentPorts } from './ports.ts'
import { toTerminalRecord } from './session-record.ts'
import type { OutputActivityTimers } from './states/output-activity.ts'
import type { TerminalRun } from './terminal-run.ts'
import type { TerminalTimes } from './times.ts'

/** What all terminal sessions of a back end share. */
export interface TerminalServices extends TerminalAgentPorts {
  times: TerminalTimes
  sessions: Map<string, TerminalSession>
  outputTimers: OutputActivityTimers
  bindTurns: BindTurns
  /** Whether the back end is ending: nothing is stored or announced any more. */
  isShuttingDown: () => boolean
  /** The ways from a session up to the modules that act on it. */
  upward: {
    afterCommit(session: TerminalSession): void
    afterTurn(session: TerminalSession): void
    onWorkChanged(session: TerminalSession): void
    wakeForInbox(session: TerminalSession): Promise<'released' | 'skipped'>
    inboxWakeStatus(session: TerminalSession): 'idle' | 'busy' | 'terminal'
  }
}

/** The prompt that the last turn is about; a turn that continues or retries one keeps the record of that. */
export interface TurnRecord {
  worked: boolean
  promptText: string
  origin?: SessionOrigin
  /** The turn went on after a usage limit. */
  continuation: boolean
  /** The turn's usage limit was reported to the manager. */
  reported: boolean
}

export interface SessionStart {
  row: SessionMetadata
  /** The adapter as its installed version works in a terminal. */
  adapter: AgentAdapter
  run: TerminalRun
  overrides: LaunchOverrides
}

/** An agent program in a terminal. A relaunch makes a new object under the same id. */
export class TerminalSession implements TerminalAgentSession {
  readonly services: TerminalServices
  readonly adapter: AgentAdapter
  readonly run: TerminalRun
  readonly id: string
  readonly accountId: string | null
  readonly repoId: string
  readonly worktreeId: string
  readonly worktreePath: string
  readonly scope: SessionMetadata['scope']
  readonly createdAt: string
  readonly idleTeammates = new IdleTeammates()
  readonly tracker: BackgroundWorkTracker
  readonly placeFolder: (folder: string) => Promise<FolderPlacement>
  label: string
  /** The session has no hooks, so output alone tells what its program does. */
  statusFromOutput = true
  /** Why an agent that has hooks goes without them. */
  hookRefusal?: string
  attachHandle?: string
  conversationScope?: string
  overrides: LaunchOverrides
  appliedOverrides: LaunchOverrides
  promptCache?: PromptCacheReading

  platformSessionId?: string
  priorPlatformIds: readonly string[]
  hookBoundPlatformId = false
  declinedStatusLineConversation?: string
  /** The transcript says that the conversation `from` goes on as `to`. */
  pendingContinuation?: { from: string; to: string }
  readonly checkedContinuations = new Set<string>()
  transcriptPredatesLaunch = false
  readonly retiredPids = new Set<number>()

  state: SessionState = 'spawning'
  publishedState?: SessionState
  lastMovedBy?: 'process' | 'program' | 'user'
  /** The state that is shown whenever nothing goes on. */
  restState: 'idle' | 'unread' = 'idle'
  lastStateChangeAt = Date.now()
  lastActiveAt: string
  lastSentAt?: string
  lastReceivedAt?: string
  lastError?: SessionError
  lastStopReason?: string
  quietLanding = false
  activityUnconfirmed = false
  hadFirstTurn = false
  turn?: TurnRecord
  /** The last failure is one that the manager has not heard of yet. */
  isFailureNew = false

  retainedPrompt?: RetainedPrompt
  firstTurn: 'none' | 'delivered' | 'held' = 'none'
  /** The agent has been told of the session that this one goes on from. */
  toldOfSource = false
  heldUnattended: HeldTerminalSend[] = []
  /** A held message is being sent; `forced` when the person wants it sent past the input line. */
  sendingHeld?: 'plain' | 'forced'
  readonly sentPromptIds = new Set<string>()

  readonly ownedTerminalIds = new Set<string>()
  expectedExit?: 'stop'
  stoppingToSleep?: boolean
  processConfirmedGone = false
  unconfirmedStop?: { identity?: ProcessIdentity }
  awaitingBackgroundAttach = false

  constructor(services: TerminalServices, { row, adapter, run, overrides }: SessionStart) {
    this.services = services
    this.adapter = adapter
    this.run = run
    this.id = row.id
    this.accountId = row.accountId
    this.repoId = row.repoId
    this.worktreeId = row.worktreeId
    this.worktreePath = row.worktreePath
    this.scope = row.scope
    this.createdAt = row.createdAt
    this.label = row.label || adapter.name
    this.lastActiveAt = row.lastActiveAt
    this.lastSentAt = row.lastSentAt
    this.lastReceivedAt = row.lastReceivedAt
    this.priorPlatformIds = row.priorPlatformIds
    this.overrides = overrides
    this.appliedOverrides = overrides
    this.retainedPrompt = readRetainedPrompt(services.folders, row.id)
    this.placeFolder = createFolderPlacement(row.worktreePath)
    this.tracker = new BackgroundWorkTracker({
      idleTeammates: this.idleTeammates,
      onChange: () => queueMicrotask(() => services.upward.onWorkChanged(this)),
    })
  }

  get adapterId(): string {
    return this.adapter.id
  }

  get adapterName(): string {
    return this.adapter.name
  }

  /** The session's task now: a session can be moved to another one while it runs. */
  get taskId(): string | undefined {
    return this.services.db.getSessionMetadata(this.id)?.taskId ?? undefined
  }

  get terminalId(): string {
    return this.run.terminalId
  }

  get nativeHookRunId(): string | undefined {
    return this.run.nativeHookRunId
  }

  get process(): ProcessIdentity | undefined {
    return this.run.process
  }

  /** Whether this object still stands for the session. Ask after every wait. */
  get isCurrent(): boolean {
    const { sessions, manager, isShuttingDown } = this.services
    return sessions.get(this.id) === this && !isShuttingDown() && manager().owns(this)
  }

  /** Whether the session's process runs, and what it reports counts. */
  get isRunning(): boolean {
    return this.isCurrent && !this.run.resources.disposed && !this.unconfirmedStop
  }

  get takesInput(): boolean {
    return this.isRunning && this.expectedExit === undefined
  }

  get isBackgroundAttached(): boolean {
    return this.attachHandle !== undefined
  }

  get activityConfirmed(): boolean {
    const { hookSeenSinceSpawn, programDriver, freshProcess, hooksSilentLapsed } = this.run
    const isHooked = hookSeenSinceSpawn || (!this.statusFromOutput && !freshProcess && !hooksSilentLapsed)
    return !this.activityUnconfirmed && (isHooked || programDriver !== undefined)
  }

  get isBlocked(): boolean {
    return this.state === 'waiting' || this.awaitingBackgroundAttach || this.unconfirmedStop !== undefined
  }

  get turnFailure(): SessionFailure | undefined {
    const { code, hostCode, message = '' } = this.lastError ?? {}
    if (code !== 'program_error' || hostCode === undefined) return undefined
    return { code: hostCode === 'rate_limit' ? 'rate_limited' : hostCode, message }
  }

  toRecord(): SessionRecord {
    return toTerminalRecord(this)
  }

  markRead(): void {
    this.restState = 'idle'
    if (this.state === 'unread') this.state = 'idle'
  }

  markUnread(): void {
    if (this.state === 'idle') this.state = this.restState = 'unread'
  }

  wakeForInbox(): Promise<'released' | 'skipped'> {
    return this.services.upward.wakeForInbox(this)
  }

  inboxWakeStatus(): 'idle' | 'busy' | 'terminal' {
    return this.services.upward.inboxWakeStatus(this)
  }

  inboxWakeInFlight(): boolean {
    return this.run.timers.has('inbox-wake')
  }

  suppressInputObserver(): () => void {
    this.run.ownWrites++
    return () => {
      this.run.ownWrites--
    }
  }
}
