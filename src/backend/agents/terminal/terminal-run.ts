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
  /** A hook waits for the answer, so Orvane can give it; otherwise only the program's own dialog can. */
  isHeld: boolean
  /** When the program asked, in milliseconds. */
  openedAt: number
  agentId?: string
  deliveryId?: string
  /** The tool and its input as one text, by which a request without a delivery id is known again. */
  content: string
  tool?: { name: string; input: unknown }
  toolUseId?: string
  suggestions?: PermissionSuggestion[]
  endsOnlyByRequest?: boolean
}

/** A prompt that Orvane has handed to the program; kept until its turn begins. */
export interface SentPrompt {
  text: string
  origin?: SessionOrigin
  inboxOnly?: boolean
}

/** The search for a conversation that only the program's own list tells of. */
export interface IdentitySearch {
  query: ProgramLaunch
  /** The ids of the conversations that were there before the launch. */
  baseline: ReadonlySet<string>
  attempts: number
  candidate?: string
  resolution?: Promise<string | undefined>
}

export interface RunStart {
  /** The id of this run. The process carries it in its environment, and its hooks repeat it. */
  originRunId: string
  /** This back end has started the process, and not found it again. */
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
  /** The id of the program's terminal; empty until that has started. */
  terminalId = ''
  process?: ProcessIdentity
  agentVersion?: string
  /** The environment that the program runs in. */
  env: ProgramLaunch['env'] = {}
  /** What has to end with the run. */
  readonly resources = new DisposableStack()
  hasWorkspaceMcp = false

  // Which conversation it holds
  knownPid?: number
  nativeHookRunId?: string
  nativeHookLaunch?: NativeHookLaunch
  awaitsFirstIdOfRun = false
  terminalIdentity?: IdentitySearch
  /** The conversation that the program was to resume, until it shows that it has. */
  backgroundAttachCandidate?: string

  // What it does
  lastOutputAt = 0
  printedOutput = false
  turnOpen = false
  turnOpenedAt = Date.now()
  /** A hook has told of the open turn. */
  turnHooked = false
  /** Only output suggests that there is a turn, so its end is no news. */
  turnGuessed = false
  /** Prompts that were typed into the open turn. The program queues them, and forgets that queue with the turn. */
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
  /** The program has fallen silent in a turn, with a dialog on its screen. */
  dialogOnScreen = false
  /** The input line was found on the screen, so it is known how that looks there. */
  lineSeen = false
  programIgnoreBefore = 0
  interruptArmedAt?: number
  /** The person has pressed an interrupt key in the open turn. */
  interruptTyped = false

  // What it waits for
  readonly openPrompts = new Map<string, OpenRequest>()
  /** The ids of requests that were open before. */
  readonly closedRequests = new Set<string>()
  /** The open requests that only a dialog can answer, as they were stored last. */
  storedDialogs?: string
  readonly endedDeliveries = new Set<string>()
  recentToolUses: { id: string; content: string }[] = []
  promptsSettledAtSize?: number
  /**
   * When requests ended that the program no longer waits for, by their ids. The next event tells what became of them.
   */
  readonly endedRequests = new Map<string, number>()
  modeOutsidePlan?: string

  // Its input line
  takesPastes = false
  draftLine = emptyInputLine
  lineScan = emptyLineScan
  /** Orvane's own interrupt may have put the last prompt back on the line. */
  draftFromEscape = false
  /** Makes the next prompt tell again what the last one told beside its text. */
  takeBackTold?: () => void
  /** Enter was pressed on the line, and nothing has been typed since. */
  submitUnreported = false
  /** How many keys were typed on a clean line of which the screen has yet to tell whether a dialog took them. */
  keysInDoubt = 0
  storedDraft?: InputDraft
  lastUserInputAt = 0
  /** Resolves when the program has read the Enter of the last prompt. */
  enterRead?: Promise<void>
  /** Resolves when the program has got what the person typed while the last prompt arrived. */
  keysReleased?: Promise<void>
  /** How many texts Orvane itself is typing now; above 0, input isn't taken for the person's. */
  ownWrites = 0
  sentPrompt?: SentPrompt
  /** Why silence alone is no reason to type the first prompt. */
  unqualifiedReason?: 'readiness_unverified' | 'version_unreadable'

  // Its inbox
  inboxWakeHook = false
  helperUnarmedSince?: number
  /** The newest inbox item for which the helper did not wake the program. */
  helperMissedThrough?: number

  // What it says of itself
  observed: ObservedSettings = {}
  launchReports: LaunchReports = {}
  folderPlacement?: FolderPlacement
  costReads = 0
  /** What the insights were last told of the status line. */
  statusFact?: object

  constructor({ originRunId, freshProcess, timers }: RunStart) {
    this.originRunId = originRunId
    this.freshProcess = freshProcess
    this.timers = timers
  }
}
