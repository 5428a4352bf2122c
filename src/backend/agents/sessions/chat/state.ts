import { randomUUID } from 'node:crypto'
import type { SessionAllowance } from '#backend/storage/tables/session-facts.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { AcpExtensions } from '#backend/agents/adapters/members/chat.ts'
import type { AcpClient } from '#backend/agents/sessions/acp/acp-client.ts'
import type { AgentTransport } from '#backend/agents/sessions/acp/agent-transport.ts'
import { AskUserQuestionTracer } from '#backend/agents/sessions/content/ask-user-question.ts'
import type { AgentPromptSupport } from '#backend/agents/sessions/content/content-blocks.ts'
import { ElicitationGate } from '#backend/agents/sessions/content/elicitation-gate.ts'
import type { LegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import type { BackgroundToolCalls } from '#backend/agents/sessions/tracking/background-tool-calls.ts'
import { BackgroundWorkTracker } from '#backend/agents/sessions/tracking/background-work.ts'
import { HostTurnHold } from '#backend/agents/sessions/tracking/host-turn.ts'
import type { InjectedBlockRegistry } from '#backend/agents/sessions/tracking/injected-blocks.ts'
import { PendingAttention } from '#backend/agents/sessions/tracking/pending-attention.ts'
import { PlanProposalTracker } from '#backend/agents/sessions/tracking/plan-proposals.ts'
import {
  createSessionUpdateLog,
  type SessionUpdateLog,
} from '#backend/agents/sessions/update-log/session-update-log.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { LogEntry } from '#backend/storage/session-log/message-chunks.ts'
import type { NativeHookRunRecord } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import type { OrbiterAgentBinding } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import type { SessionObserver } from '#backend/agents/launch/catalogue/session-observer.ts'
import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { AgentRetry } from '#common/agents/retry-notice.ts'
import type { AvailableCommand, SessionConfigOption } from '#common/session/acp.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { AgentMode } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionState } from '#common/session/state.ts'
import type { PromptCacheReading } from '#common/session/prompt-cache.ts'
import { SubagentLinkRegistry } from '#backend/agents/terminal/transcripts/children/subagent-links.ts'
import type { AgentProcess } from './agent/agent-process.ts'
import { Gate } from './gate.ts'
import { defaultChatLimits, type ChatLimits } from './limits.ts'
import type { PendingPick, PickKey } from './options/reported-options.ts'
import type { HeldDuringStop } from './orbiter/held-during-stop.ts'
import type { HeldPlanReview, OpenElicitation, OpenPermission } from './questions/open-requests.ts'
import type { SendPromptOptions, SentPrompt } from './queue/prompt-dispatch.ts'
import type { InFlightPrompt, QueuedPromptEntry, SteeringOperation } from './queue/queued-prompt.ts'
import type { BufferedUpdate } from './queue/steering-window.ts'
import type { ChatSessionCallbacks, SessionFailure } from './session-callbacks.ts'
import type { RestoredSession, SessionLaunchDescriptor, SourceSession } from './session-launch.ts'
import type { ToldCall } from './agent/told-calls.ts'
import type { ChatSessionServices, PreparedNativeHookLaunch, WorkspaceMcpServer } from './session-services.ts'
import { publishState } from './stream.ts'
import type { PromptUsage } from './turn/prompt-usage.ts'

export interface ChatSessionOptions {
  /** The session's id; absent for a new one. */
  id?: string
  descriptor: SessionLaunchDescriptor
  services: ChatSessionServices
  callbacks: ChatSessionCallbacks
  restored?: RestoredSession
  /** The session exists only to ask what its agent offers. */
  ephemeralProbe?: boolean
}

/**
 * All that a chat session knows, for the functions of this folder: each file holds one subject and works on this record.
 * Other folders use what `AcpAgentSession` adds to it. Times are milliseconds unless said otherwise.
 */
export abstract class ChatSession {
  /* Who it is and where it works */

  readonly id: string
  readonly descriptor: SessionLaunchDescriptor
  readonly services: ChatSessionServices
  readonly callbacks: ChatSessionCallbacks
  readonly logger: ScopedLogger
  readonly ephemeralProbe: boolean
  readonly limits: ChatLimits
  readonly adapterId: string
  readonly adapterName: string
  readonly accountId: string | null
  readonly repoId: string
  readonly worktreeId: string
  readonly worktreePath: string
  readonly repoRootPath: string
  readonly taskId: string | undefined
  label: string
  customLabel: string | undefined
  hasResolvedTitle: boolean
  /** ISO times. After this object was made, `lastSentAt` and `lastReceivedAt` say more. */
  readonly createdAt: string
  readonly lastActiveAt: string
  /** Whether Orvane trusted the worktree when the agent was launched. */
  readonly orvaneTrusted: boolean
  /** The environment by which the agent finds its list of trusted folders. */
  folderTrustEnv: Environment | undefined
  /** The environment that the agent was launched with. */
  launchEnv: Environment = {}
  /** The generation of the account's sign-in when the agent was launched. */
  launchedAtGeneration = 0
  launchOverrides: LaunchOverrides = {}
  /** What the agent has to take before it is ready: the launch's overrides with what was picked since. */
  wantedOverrides: LaunchOverrides = {}
  /** Identifies this launch among those of the session. */
  originRunId: string = randomUUID()
  cliVersion: string | undefined

  /* The link to the agent */

  /** The road to the agent; set right after construction. */
  transport!: AgentTransport<QueuedPromptEntry>
  /** Null while there is no agent, and once the session has let go of it. */
  connection: AcpClient | null = null
  /** The agent's process when it runs as a child; null for an agent in an Orbiter. */
  agentProcess: AgentProcess | null = null
  /** The agent's id of the conversation. */
  acpSessionId: string | undefined
  /**
   * The id of the conversation in which the agent's program has gone on, when it began anew by itself and the bridge
   * has kept `acpSessionId`.
   */
  continuedIn: string | undefined
  initializedAdapter: AgentAdapter
  authMethods: AdvertisedAuthMethod[] = []
  agentPromptSupport: AgentPromptSupport = {}
  agentMcpCapabilities: { http: boolean } = { http: false }
  agentSupportsFork = false
  agentSupportsResume = false
  agentSupportsLoad = false
  agentListsSessions = false
  agentTakesDirectories = false
  /**
   * Whether the agent said that it can take prompts into a running turn. `agentSupportsSteering` turns false when it
   * has begun a new turn for one instead.
   */
  agentAdvertisedSteering = false
  agentSupportsSteering = false
  readonly unhandledExtensionMethods = new Set<string>()
  /** The notices of the agent's error output that the user has seen, each once. */
  readonly stderrNotices = new Set<string>()
  /** The end of the agent's error output. */
  stderrTail = ''
  stderrLineEmit: ((bytes: Uint8Array) => void) | undefined
  readonly startTiming: { launched: number; firstStderr?: number } = { launched: Date.now() }

  /* Life cycle */

  state: SessionState = 'spawning'
  lastStateChangeAt = Date.now()
  ready = false
  /** Opens once the session can take prompts. */
  readonly readyGate = new Gate()
  /** Opens once the transport reaches the agent. */
  readonly attachedGate = new Gate()
  stopRequested = false
  recoveryPhase: 'reconnecting' | undefined
  /** The conversation goes on without stored updates: what the agent tells of it begins a new epoch. */
  historyEpochPending = false
  historyPersistenceReady = true
  /** The stored log, until the conversation is open. */
  persistedUpdates: readonly LogEntry[]
  /** The agent repeats the conversation now, which changes nothing. */
  suppressLoadReplay = false
  lastError: SessionFailure | undefined
  /** An `error` update has told of `lastError`. */
  lastErrorEmitted = false
  /** The session is `errored` because a turn failed, and its agent is still there. */
  restingOnFailedTurn = false
  lastStopReason: string | undefined
  /** The session that has cancelled the last turn, when it was another one. */
  stoppedBy: string | undefined
  lastSentAt: number | undefined
  lastReceivedAt: number | undefined
  /** The next end of a turn is no news. */
  quietLanding = false

  /** Set while the agent tries a failed request of its model again. */
  retrying: AgentRetry | undefined

  /* Hosting by an Orbiter */

  /** What the session knows is still incomplete, so nothing of it is stored for the next back end. */
  holdsRecoveryWrites = true

  orbiterBinding: OrbiterAgentBinding | undefined
  /** The agent runs on without this object, which must no longer change what is stored. */
  isLetGo = false
  orbiterStatus: { status: 'attached' | 'paused' } | undefined
  orbiterPauseReason: string | null = null
  /** The agent in the Orbiter has exited. */
  orbiterAgentExited = false
  /** Why what is stored for the next back end can no longer be trusted. */
  orbiterRecoveryInvalidated: Error | undefined
  orbiterStopTask: Promise<void> | undefined
  orbiterStopRetainsQueue = false
  /** What the agent did while it was being stopped; told only when the stop fails. */
  orbiterHeldDuringStop: HeldDuringStop = {}
  reportedAgentProcess: ProcessIdentity | null = null
  /** Whether a lost connection is opened again: it is while the agent starts. */
  startupDropTolerant = false
  startupDropped: Error | undefined
  startupRecoveryEpoch = 0
  nativeHookLaunch: PreparedNativeHookLaunch | undefined
  nativeHookRun: NativeHookRunRecord | undefined
  retainedConversationScope: string | undefined
  conversationScopeAtSpawn: string | undefined

  /* The prompt queue */

  /** The prompts in the queue, the oldest first. */
  pendingPrompts: QueuedPromptEntry[] = []
  inFlightPrompt: InFlightPrompt | null = null
  /** A turn that was cut off; kept until it is known which of its prompts the agent had read. */
  unreviewedTurn: InFlightPrompt | null = null
  /** The ids of all prompts that went into the running turn. */
  turnPromptIds = new Set<string>()
  /** The end of the chain on which prompts and MCP changes wait for each other. */
  promptChain: Promise<unknown> = Promise.resolve()
  /** Set while a failed batch waits for the user, who opens the gate. */
  heldGate: Gate | undefined
  heldRestoreId: string | undefined
  handOverInFlight = false
  handOver: Promise<void> | undefined
  /** The agent has refused to take a prompt into this turn. */
  handOverDeclined = false
  orbiterSteeringOperations: SteeringOperation[] = []
  /** The prompt of a steering request, only while that request is being stored. */
  orbiterOutgoingSteeringPromptId: string | undefined
  orbiterSteeringRecovery: Gate | undefined
  /** What the agent says while a prompt is handed over; null when none is. */
  steeringUpdateBuffer: BufferedUpdate[] | null = null
  sourceSessions: SourceSession[]
  sourceSessionWarned = false
  injectedBlocks!: InjectedBlockRegistry<QueuedPromptEntry>

  /* Turns and usage */

  /** The number of cancellations so far. */
  cancelEpoch = 0
  cancelFinalizedEpoch = 0
  cancelForceIdleTimer: NodeJS.Timeout | undefined
  quotaHoldState: { gate: Gate; value: QuotaHold } | null = null
  limitStopOpen = false
  lastPromptUsage: PromptUsage | undefined
  promptCache: PromptCacheReading = {}
  promptCacheStartsPartial = false
  planUsageUnsupported = false
  /** How full the model's context is, as the agent told last. */
  usage: unknown
  /** Whether the transcript has something after which a turn can be closed. */
  hasTranscriptWork = false
  streamTurnOpen = false
  streamProcessClosed = false
  titleFetchInFlight: Promise<boolean> | null = null
  titleFetchedAt: number | null = null
  titleFetchGaveUp = false
  titleRetryTimer: NodeJS.Timeout | undefined
  /** The titles of tool calls that the agent has not finished, by their ids. */
  readonly toolCallsInFlight = new Map<string, string>()
  /** What was last told of each call of the turn. */
  readonly toldCalls = new Map<string, ToldCall>()

  /* Modes, models and options */

  configOptions: SessionConfigOption[] = []
  availableModes: AgentMode[] = []
  currentModeId: string | undefined
  currentModelId: string | undefined
  /** The id of the option that carries the model. */
  modelConfigId: string | undefined
  availableCommands: AvailableCommand[] = []
  /** Opens once the agent has told its commands. */
  readonly commandsReported = new Gate()
  agentDefaultModelId: string | undefined
  agentDefaultModeId: string | undefined
  agentDefaultConfigValues: Record<string, string | boolean> = {}
  legacyModelState: LegacyModelState | null = null
  readonly pendingPicks = new Map<PickKey, PendingPick>()
  inFlightModelPick: { value: string | boolean; settled: Promise<void> } | null = null
  modelPickGeneration = 0
  turnModelId: string | undefined
  turnStartModelPickGeneration = 0
  turnStartModeId: string | undefined
  agentReportedCapabilities = false
  /**
   * Tells the capability cache what the agent says. Undefined for a probe, and for an agent that an earlier back end
   * started: nobody knows from which program.
   */
  capabilityObserver: SessionObserver | undefined

  /* Work beside the turn */

  readonly hostTurn = new HostTurnHold()
  /** A turn that the host began by itself, and the state of rest that it began from. */
  quietHostTurn: { rest: SessionState; compacted: boolean } | null = null
  hostPushesRateLimits = false
  readonly tracker: BackgroundWorkTracker
  readonly backgroundWork: BackgroundToolCalls = new Map()
  /** Sub-agents that hold the turn: the tool call that stands for each, by the agent's id of the task. */
  readonly heldSubagentTasks = new Map<string, string>()
  /** When each sub-agent last gave a sign of life, by its tool call's id. */
  readonly subagentLastSeenAt = new Map<string, number>()
  unprobableWorkReported = false
  subagentLinks: SubagentLinkRegistry

  /* Questions to the user */

  readonly pendingAttention = new PendingAttention()
  /** The permission requests that are open. */
  readonly permissions = new Map<string, OpenPermission>()
  /** What the user has allowed for the rest of the session: the kind of answer, by its `allowanceKeyOf`. */
  readonly allowances: Map<string, SessionAllowance>
  /** The last answer of this turn that allows more than one call. It may bring the agent into another mode. */
  wideAnswer: { allowanceKey: string | undefined } | null = null
  readonly elicitations = new ElicitationGate()
  readonly elicitationRequests = new Map<string, OpenElicitation>()
  readonly heldPlanReviews = new Map<string, HeldPlanReview>()
  readonly planProposals = new PlanProposalTracker()
  readonly questionTracer = new AskUserQuestionTracer()
  /** The request of the agent that is being handled, as the ledger knows it. */
  orbiterRequestId: string | undefined
  /** When that request first came, if an earlier back end had it already. */
  orbiterRestoredReceivedAt: number | undefined

  /* The workspace tools */

  mcpServer: WorkspaceMcpServer | null = null
  mcpPort = 0
  mcpToken = ''
  /** The agent was started with the workspace tools' token in its environment. */
  readsMcpToken = false
  mcpRevision = 0
  mcpReapplyQueued = false
  /** The Orbiter's forwarder waits for another back end. */
  mcpKeptParked = false
  /** Picks that are made while the agent takes the MCP servers again. */
  mcpReapplyPicks: LaunchOverrides | null | undefined
  mcpSwitches: Readonly<Record<string, boolean>> = {}
  artifactsOn = false
  artifactsEnv: Environment = {}
  readonly publishedArtifacts = new Set<string>()

  /* The stream */

  readonly updates: SessionUpdateLog
  /** The entry that is being published is in the stored log already. */
  publishesStored = false
  /** Announces the session. It is always the same function, so that a batch of changes is announced once. */
  readonly announceState = () => this.callbacks.onStateChange(this)

  constructor({ id, descriptor, services, callbacks, restored = {}, ephemeralProbe = false }: ChatSessionOptions) {
    this.id = id ?? randomUUID()
    this.descriptor = descriptor
    this.services = services
    this.callbacks = callbacks
    this.logger = services.logger.child('chat')
    this.subagentLinks = new SubagentLinkRegistry(this.logger, { standardSubagents: true })
    this.ephemeralProbe = ephemeralProbe
    this.limits = { ...defaultChatLimits, ...services.limits }
    this.adapterId = descriptor.adapterId
    this.adapterName = descriptor.adapterName
    this.accountId = descriptor.accountId
    this.repoId = descriptor.repoId
    this.worktreeId = descriptor.worktreeId
    this.worktreePath = descriptor.worktreePath
    this.repoRootPath = descriptor.repoRootPath
    this.taskId = descriptor.taskId
    this.orvaneTrusted = descriptor.orvaneTrusted
    this.initializedAdapter = descriptor.adapterConfig
    this.sourceSessions = [...(descriptor.sourceSessions ?? [])]
    this.label = restored.label ?? descriptor.adapterName
    this.customLabel = restored.customLabel
    this.hasResolvedTitle = restored.hasResolvedTitle ?? false
    this.createdAt = restored.createdAt ?? new Date().toISOString()
    this.lastActiveAt = restored.lastActiveAt ?? this.createdAt
    this.persistedUpdates = restored.updates ?? []
    this.lastSentAt = timeOf(restored.lastSentAt)
    this.lastReceivedAt = timeOf(restored.lastReceivedAt)
    this.retainedConversationScope = restored.conversationScope
    this.allowances = new Map(Object.entries(restored.allowances ?? {}))
    this.tracker = new BackgroundWorkTracker({ onChange: () => publishState(this) })
    this.updates = createSessionUpdateLog(
      restored.logId,
      (update, stamp) => callbacks.onUpdate(this.id, update, { ...stamp, stored: this.publishesStored }),
      { durable: restored.logId !== undefined },
    )
    this.updates.seed(this.persistedUpdates)
  }

  /* Where the work of a session leads back to its own beginning. The files below call these and don't import them. */

  /** Queues a prompt. Declared here for turns that a usage limit ends, which queue their own continuation. */
  abstract sendPrompt(text: string, options?: SendPromptOptions): SentPrompt
  /**
   * Hands prompts over into the running turn. Declared here for updates, since the end of the last tool call lets the
   * queue in.
   */
  abstract handOverParkedQueue(): void
  /**
   * Sets the mode. Declared here for picks that raise the agent above the organisation's cap, which another pick takes
   * back.
   */
  abstract setMode(modeId: string): Promise<void>
  abstract setConfigOption(optionId: string, value: string | boolean): Promise<void>

  /** How many prompts keep the session from coming to rest. Those that wait for the user or for a usage limit don't. */
  get pendingPromptCount(): number {
    const waits = this.heldGate !== undefined || this.quotaHoldState !== null
    const queued = waits ? 0 : this.pendingPrompts.filter(({ status }) => status === 'pending').length
    return queued + (this.inFlightPrompt ? 1 : 0)
  }

  /** The id under which the agent's program stores the conversation. */
  get conversationId(): string | undefined {
    return this.continuedIn ?? this.acpSessionId
  }

  get acpExtensions(): AcpExtensions {
    return this.initializedAdapter.acpExtensions ?? noExtensions
  }

  get isOrbiterManaged(): boolean {
    return this.orbiterBinding !== undefined
  }

  get hasExitedOrbiterAgent(): boolean {
    return this.orbiterAgentExited
  }
}

const noExtensions: AcpExtensions = { notifications: {}, requests: {} }

const timeOf = (iso: string | undefined) => (iso === undefined ? undefined : Date.parse(iso))
