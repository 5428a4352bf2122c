import type { AgentAccounts } from '#backend/agents/launch/accounts.ts'
import type { QuotaHolds } from '#backend/agents/launch/quota-holds.ts'
import type { AgentSignIns } from '#backend/agents/launch/sign-ins.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { PlaceTrust } from '#backend/repos/provenance/provenance.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { NativeHookLaunch, NativeHookRunRecord } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import type { ChatLimits } from './limits.ts'
import type { OrbiterLifecycle } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import type { PublishedCodeChange } from './session-callbacks.ts'
import type { AgentProcessLaunch } from './session-launch.ts'

/** What chat sessions work with; one set for all of them. */
export interface ChatSessionServices extends Pick<
  AgentLaunching,
  'launchCommands' | 'programVersion' | 'organisation' | 'launchMcp'
> {
  accounts: AgentAccounts
  signIns: AgentSignIns
  quotaHolds: QuotaHolds
  capabilities: Pick<AgentLaunching['capabilities'], 'cached' | 'cachedCommands' | 'observeSession'>
  logger: ScopedLogger
  database: Pick<
    AppDatabase,
    'deleteRunningProcess' | 'getSessionMetadata' | 'isClosed' | 'recordRunningProcess' | 'replaceSessionPendingPrompts'
  >
  /** Orvane's version, as agents are told it. */
  version: string
  limits?: Partial<ChatLimits>
  /** Where agents run that outlive the back end. Undefined: they run as children of the back end and end with it. */
  orbiters: Pick<OrbiterLifecycle, 'open' | 'getExisting'> | undefined
  /** The workspace tools. Undefined: agents get none. */
  workspaceMcp: WorkspaceMcp | undefined
  /** Runs for hooks. Undefined: agents are launched without hooks. */
  nativeHooks: NativeHooks | undefined
  /** Variables that every agent is started with, such as those that name its session. */
  agentEnvironment(session: AgentPlace & { worktreePath: string }, baseEnv: Environment): Promise<Environment>
  /** Finds the pull request that a line of the agent's error output tells of. */
  parseCodeChangePublished(line: string): PublishedCodeChange | undefined
  placeTrust: Pick<PlaceTrust, 'findUntrusted'>
  /** Whether the folder is trusted in Orvane itself. */
  preTrusts(folder: string): boolean
  /** Reads a file as the last commit has it. Undefined when that has none, or can't be read. */
  readCommitted(folder: string, path: string): Promise<string | undefined>
  /** Says where the user of a panel chat is, as a block for the prompt. */
  panelLocationBlock(sessionId: string): string | undefined
  /** Stores for the insights what a session's transcript doesn't tell. */
  recordFact: InsightsService['recordSessionFact']
  /** Notes how far the agent was told of its inbox. */
  inboxTold(sessionId: string, throughId: number): void
  /** Notes that the agent ended before it had read of its inbox, so that it is told again. */
  inboxNotTold(sessionId: string): void
}

export interface AgentPlace {
  id: string
  repoId: string
  worktreeId: string
  taskId?: string
}

/** The workspace tools, served to agents as an MCP server. */
export interface WorkspaceMcp {
  open(session: AgentPlace & { adapterId: string }, token: string): Promise<WorkspaceMcpServer>
  /** The name under which the server knows the session's calls. */
  callerId(sessionId: string): string
  /** Whether another back end is about to take over the session's tools. */
  isParkedForDrain(sessionId: string): boolean
  resumeAfterDrain(sessionId: string): Promise<void>
}

export interface WorkspaceMcpServer {
  port: number
  /** Tells the agent about the workspace tools. */
  systemPrompt: string
  stop(): void
}

/** The runs that agent programs report on through their hooks. */
export interface NativeHooks {
  /** Identifies the store in which the agent keeps its conversations under this environment. */
  conversationScope(session: { adapterId: string; accountId: string | null }, env: Environment): string | undefined
  /** Prepares the environment of a launch, and a run when the program can send sealed events. */
  prepare(
    session: HookedChat,
    launch: AgentProcessLaunch,
  ): Promise<{ env: Environment; launch?: PreparedNativeHookLaunch }>
  /** Ties the run to the process that it was prepared for. Never fails. */
  attach(
    sessionId: string,
    run: NativeHookRunRecord,
    process: { pid: number; startIdentity?: string; incarnationId?: string },
    isReattach: boolean,
  ): Promise<void>
  retire(runId: string): void
}

export interface HookedChat {
  id: string
  adapterId: string
  accountId: string | null
  originRunId: string
  initializedAdapter: AgentAdapter
}

export interface PreparedNativeHookLaunch extends NativeHookLaunch {
  run: NativeHookRunRecord
  /** The store of the agent's conversations when the launch was prepared. */
  conversationScope: string | undefined
  /** Whether the process that is about to start is the one that was prepared for. */
  matches(launch: AgentProcessLaunch): boolean
}
