import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionAllowance } from '#backend/storage/tables/session-facts.ts'
import type { LogEntry } from '#backend/storage/session-log/message-chunks.ts'
import type { ResumeSource } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { PromptContextSources } from './queue/prompt-sources.ts'
import type { TransferredPrompt } from './queue/queued-prompt.ts'

/** Where a chat session works and with which agent; built for every launch of one. */
export interface SessionLaunchDescriptor {
  adapterId: string
  adapterName: string
  /** The folder in which the agent works. */
  worktreePath: string
  repoId: string
  repoRootPath: string
  worktreeId: string
  /** Whether Orvane trusts the worktree. */
  orvaneTrusted: boolean
  taskId?: string
  scope?: 'panel'
  /** The agent's account; null for the program's own login. */
  accountId: string | null
  /** Further folders that the agent may use. */
  additionalDirectories: readonly string[]
  adapterConfig: AgentAdapter
  sourceSessions?: readonly SourceSession[]
}

/** A session that this one goes on from. */
export interface SourceSession {
  sessionId: string
  /** What was said in that session, for an agent without the workspace tools by which it could read it. */
  excerpt?: string
  delivered?: boolean
}

/** A prompt that waited when the last object of its session ended. */
export interface RestoredPrompt extends TransferredPrompt {
  sources: PromptContextSources
}

/** What a session's object takes over from its stored row and from the object before it. */
export interface RestoredSession {
  label?: string
  customLabel?: string
  /** ISO times. */
  createdAt?: string
  lastActiveAt?: string
  lastSentAt?: string
  lastReceivedAt?: string
  hasResolvedTitle?: boolean
  /** The stored log, and its id when it has one: the stream then goes on in the same numbering. */
  updates?: readonly LogEntry[]
  logId?: string
  queuedPrompts?: readonly RestoredPrompt[]
  allowances?: Readonly<Record<string, SessionAllowance>>
  /** The store in which the account kept the conversation when it ran last. */
  conversationScope?: string
  /** The `generation` of the account's sign-in with which an agent that still runs was launched. */
  launchedAtGeneration?: number
}

export interface ChatLaunchOptions {
  /** The agent's id of the conversation to go on with. */
  resumeHandle?: string
  /** `fork` goes on with a copy of the conversation. */
  resumeMode?: 'load' | 'fork'
  resumeSource?: ResumeSource
  /** What the launch asks for. `mcpServers` are the session's own MCP switches. */
  overrides?: LaunchOverrides
  /** The agent runs on in its Orbiter, so nothing is started. */
  orbiterReattach?: boolean
  /** The agent never stored the conversation, so a new one begins. */
  unwrittenConversation?: boolean
  /** A method by which the agent is signed in before it opens the conversation. `meta` holds what the user typed. */
  signIn?: { methodId: string; meta?: Record<string, unknown> }
}

/** How the process of an agent is started. */
export interface AgentProcessLaunch {
  command: string
  args: readonly string[]
  env: Environment
  cwd: string
  /** The agent reads the token of the workspace tools from its environment. */
  readsMcpToken?: boolean
}
