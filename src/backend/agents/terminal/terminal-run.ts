import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'
import type { TurnFailure } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import { emptyInputLine } from '#backend/agents/sessions/submissions/terminal-input-line.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { NativeHookLaunch } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import type { InputDraft } from '#backend/terminals/pty/stored-record.ts'
import { TerminalInputQueue } from './input/input-queue.ts'
import type { RetainedPrompt } from './input/retained-prompt.ts'
import { emptyLineScan } from './input/typed-text.ts'
import type { FolderPlacement } from './observed/folder-placement.ts'
import type { LaunchReports } from './observed/setting-adoption.ts'
import type { RunTimers } from './run-timers.ts'
import type { FailureWatch } from './states/turn-failures.ts'

/** A permission, a plan or a question that the program waits for. */
export interface OpenRequest {
  shown: ExposedAttention
  /** Its hook waits, so Orvane can answer it; otherwise only the program's own dialog can. */
  isHeld: boolean
  /** Milliseconds. */
  openedAt: number
  agentId?: string
  deliveryId?: string
  /** The tool and its input as one text, by which a request without a delivery is known again. */
  content: string
  tool?: { name: string; input: unknown }
  toolUseId?: string
  suggestions?: PermissionSuggestion[]
  endsOnlyByRequest?: boolean
}

/** A prompt that Orvane has handed to the program, until its turn begins. */
export interface SentPrompt {
  text: string
  origin?: SessionOrigin
  inboxOnly?: boolean
}

/** The search for a conversation that only the program's own list tells of. */
export interface IdentitySearch {
  query: ProgramLaunch
  /** The conversations that were there before the launch. */
  baseline: ReadonlySet<string>
  attempts: number
  candidate?: string
  resolution?: Promise<string | undefined>
}

export interface RunStart {
  /** The process carries it in its environment, and its hooks repeat it. */
  originRunId: string
  /** It was started by this back end, not found again. */
  freshProcess: boolean
  timers: RunTimers
}

/** One process of an agent program. Times are milliseconds. */
export class TerminalRun {
  readonly originRunId: string
  readonly freshProcess: boolean
  readonly timers: RunTimers
  readonly startedAt = Date.now()
  readonly inputQueue = new TerminalInputQueue()
  /** Empty until the terminal has started. */
  terminalId = ''
  process?: ProcessIdentity
  agentVersion?: string
  /** The environment that it runs in. */
  env: ProgramLaunch['env'] = {}
  /** What ends with the run. */
  readonly resources = new DisposableStack()
  hasWorkspaceMcp = false

  // Which conversation it holds
  knownPid?: number
  nativeHookRunId?: string
  nativeHookLaunch?: NativeHookLaunch
  awaitsFirstIdOfRun = false
  terminalIdentity?: IdentitySearch
  /** The conversation that it was to resume, until it shows that it has. */
  backgroundAttachCandidate?: string

  // What it does
  lastOutputAt = 0
  printedOutput = false
  turnOpen = false
  turnOpenedAt = Date.now()
  /** A hook has told of the open turn. */
  turnHooked = false
  /** Only output suggests the open turn, so its end is no news. */
  turnGuessed = false
  /** Typed into the open turn. The program has a queue for them, which ends with it. */
  promptsBehindTurn: RetainedPrompt[] = []
  notedFailure?: TurnFailure
  failureWatch?: FailureWatch
  lastFailureAt?: number | null
  hookSeenSinceSpawn = false
  hookOwed = false
  hooksSilentQualified = false
  hooksSilentLapsed = false
  programDriver?: ProgramStatusRecord
  programBlockedOn?: ProgramStatusRecord
  /** It has fallen silent in a turn with a dialog on its screen. */
  dialogOnScreen = false
  /** Its input line was found on its screen, so it is known how that looks. */
  lineSeen = false
  programIgnoreBefore = 0
  interruptArmedAt?: number
  /** The person has pressed an interrupt key in the open turn. */
  interruptTyped = false

  // What it waits for
  readonly openPrompts = new Map<string, OpenRequest>()
  /** Those that were open before, by id. */
  readonly closedRequests = new Set<string>()
  /** Those of them that only a dialog can answer, as they were stored last. */
  storedDialogs?: string
  readonly endedDeliveries = new Set<string>()
  recentToolUses: { id: string; content: string }[] = []
  promptsSettledAtSize?: number
  /** What the program no longer waits for, by request id with the time: its next event tells what became of it. */
  readonly endedRequests = new Map<string, number>()
  modeOutsidePlan?: string

  // Its input line
  takesPastes = false
  draftLine = emptyInputLine
  lineScan = emptyLineScan
  /** Orvane's own interrupt may have put the last prompt back on the line. */
  draftFromEscape = false
  /** Has the next prompt tell again what the last one told beside its text. */
  takeBackTold?: () => void
  /** Enter was pressed on the line, and nothing was typed since. */
  submitUnreported = false
  /** Keys on a clean line of which the screen has yet to tell whether a dialog took them. */
  keysInDoubt = 0
  storedDraft?: InputDraft
  lastUserInputAt = 0
  /** The program has read the Enter of the last prompt. */
  enterRead?: Promise<void>
  /** What the person typed while the last prompt arrived has gone in. */
  keysReleased?: Promise<void>
  /** Above 0 while Orvane itself types. */
  ownWrites = 0
  sentPrompt?: SentPrompt
  /** Silence alone is no reason to type the first prompt. */
  unqualifiedReason?: 'readiness_unverified' | 'version_unreadable'

  // Its inbox
  inboxWakeHook = false
  helperUnarmedSince?: number
  /** The helper did not wake the program for the inbox up to this item. */
  helperMissedThrough?: number

  // What it says of itself
  observed: ObservedSettings = {}
  launchReports: LaunchReports = {}
  folderPlacement?: FolderPlacement
  costReads = 0
  /** What the insights were told of it last. */
  statusFact?: object

  constructor({ originRunId, freshProcess, timers }: RunStart) {
    this.originRunId = originRunId
    this.freshProcess = freshProcess
    this.timers = timers
  }
}
