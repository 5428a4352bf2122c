import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { AgentRetry } from '#common/agents/retry-notice.ts'
import type { UsageReading, RateLimitReading } from '#common/agents/usage.ts'
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { AcpSessionUpdate, ToolCallUpdate } from '#common/session/acp.ts'
import type { SubagentLinkBeat } from '#backend/agents/sessions/acp/session-announcement.ts'
import type { ElicitationResponse, ElicitationSchema } from '#backend/agents/sessions/content/elicitation.ts'
import type { SubagentRelaySupport } from '#backend/agents/sessions/messages/session-message.ts'
import type { HostProcess } from '#backend/foundation/processes/process-kinds.ts'
import type { Environment } from '../agent-adapter.ts'

/** What a chat session asks while the agent runs. */
export interface ChatMembers {
  /** What the agent says beyond the protocol; without it, no such method is handled. */
  acpExtensions?: AcpExtensions
  /**
   * Members for the `_meta` of the client's capabilities, by which a client asks the agent for messages beyond the
   * protocol.
   */
  acpClientMeta?: JsonMeta
  /** Members for the `_meta` of every request that opens a conversation. */
  acpSessionMeta?: (launch: { settings: unknown; env?: Environment; orgModeCap: PermissionLevel | null }) => JsonMeta
  /** The agent ignores the MCP servers that a conversation is opened with, so its chats have no workspace tools. */
  acpIgnoresMcpServers?: boolean
  /** The program puts MCP servers on its command line, and fills in `${NAME}` from its environment. */
  acpExpandsMcpVariables?: boolean
  additionalMcpServers?: (worktreePath: string, env: Environment) => McpServer[]
  /** Whether an internal error of a resume means that the chosen copy of the history cannot be continued. */
  classifyResumeErrorData?: (data: unknown) => boolean
  /** Whether the agent's bridge, and not the agent, says this in a message of its own. */
  isBridgeMessage?: (text: string) => boolean
  /** A title that says what a tool call does, for an agent that gives the calls of a tool all the same title. */
  toolCallTitle?: (call: Partial<ToolCallUpdate>, worktreePath: string) => string | undefined
  /** What the user should know of a line on the agent's error output. */
  parseStderrNotice?: (line: string) => string | null
  /**
   * The words of a model provider that refused a prompt, when a failure only looks like a sign-out. Without an
   * answer, the account is signed out.
   */
  promptAuthRefusal?: (prompt: {
    env: Environment
    acpSessionId: string
    since: number
  }) => string | null | Promise<string | null>
  /** The HTTP status behind the failure of a prompt since the time `since`, for an agent that doesn't tell it. */
  readFailureStatus?: (prompt: { env: Environment; acpSessionId: string; since: number }) => number | undefined
  /** Why a prompt since the time `since` has failed, for an agent that ends such a turn like any other. */
  readTurnFailure?: (turn: {
    env: Environment
    acpSessionId: string
    cwd: string
    since: number
  }) => Promise<string | undefined>
  /** The labels that users read in place of the agent's own, by option id. */
  configOptionLabels?: Readonly<Record<string, string>>
  /** The agent offers to allow something "always", but forgets it as it ends. */
  forgetsAlwaysAllowed?: boolean
  /** Without this member, nothing reaches a background sub-agent. */
  subagentRelay?: SubagentRelay
  subagentLifecycle?: {
    /**
     * Follows the agent's messages on its sub-agents. It may change `held`, and may answer an update for the
     * transcript.
     */
    handleLifecycleMessage(held: Map<string, unknown>, message: unknown): AcpSessionUpdate | undefined
  }
  idleCompactionState?: SessionQuestion<{ compacting: boolean; scheduledUntil: number | null }>
  /** `pending` is null when the agent cannot tell. */
  scheduledWork?: SessionQuestion<{ pending: number | null }>
  sessionPlanUsage?: SessionQuestion<UsageReading | null>
  /** The plan's limits as the turn that has just ended left them, for an agent that doesn't send them. */
  readTurnRateLimits?: (turn: { env: Environment; acpSessionId: string }) => Promise<RateLimitReading[]>
  /**
   * All that the user told the agent in the turn that has just been cut off, for an agent that forgets what it had not
   * read yet. Null when that can't be known. `hasAgentEnded`: nobody writes down the end of the turn any more.
   */
  readTurnPrompts?: (turn: {
    env: Environment
    acpSessionId: string
    hasAgentEnded: boolean
  }) => Promise<readonly string[] | null>
  planReview?: PlanReview
  /** Whether the program itself trusts a folder. */
  terminalFolderTrusted?: (env: Environment, folder: string) => boolean
  /** The processes that may be stopped together with a sleeping session; without it, none. */
  acpSleepHostProcesses?: readonly HostProcess[]
  terminalSleepHostProcesses?: readonly HostProcess[]
  /** How prompt answers count tokens: `turn-total` over the whole turn. */
  acpPromptUsage?: 'turn-total' | (string & {})
  /** The agent tells when it is busy outside of a prompt. */
  reportsHostTurnState?: boolean
  /** Where the meta data of a turn names the model that answered it. */
  resolvedModelReport?: {
    turnModelMetaKey: string
    originMetaKey: string
    autonomousOriginKinds: readonly string[]
  }
  /** The instructions of MCP servers reach the model without our help. */
  instructionsReachModel?: boolean
}

type JsonMeta = Record<string, unknown>

/** A question to the agent, asked by an extension method with the agent's session id. */
export interface SessionQuestion<Reading> {
  extMethod: string
  /** Undefined when the answer cannot be read. */
  parse(answer: unknown): Reading | undefined
}

/** Methods beyond the protocol, by their names. */
export interface AcpExtensions {
  /** Readers of notifications. They fail on params that they cannot read. */
  notifications: Readonly<Record<string, (params: unknown) => HostBeat[]>>
  requests: Readonly<Record<string, AcpExtensionRequest>>
  /**
   * Reads the params of a session update. One that gives beats belongs to a child session, and isn't shown as the
   * agent's own.
   */
  readChildUpdate?: (params: unknown) => HostBeat[]
}

/** What an agent's host (the program behind the bridge) reports beside the conversation. */
export type HostBeat =
  | SubagentLinkBeat
  | { type: 'rate-limits'; windows: RateLimitReading[] }
  | { type: 'model-retry'; retry: AgentRetry }
  /** The mode that the program works in now, whoever has set it. */
  | { type: 'mode'; modeId: string }
  | { type: 'host-turn-level'; level: 'busy' | (string & {}) }
  /** The id of the conversation that the host works in; a bridge may keep an id of its own for it. */
  | { type: 'host-conversation'; conversationId: string }
  | { type: 'background-census'; entries: unknown }
  | { type: 'subagent-lifecycle'; message: unknown }
  | { type: 'host-process-started' }
  | { type: 'session-update'; notification: unknown }

interface ExtensionRequest<Kind extends string, Read, Verdict> {
  kind: Kind
  /** What the agent is told when `read` can make nothing of the params. */
  unreadable: string
  read: Read
  /** The verdict as the agent's reply. */
  wire(verdict: Verdict): unknown
}

export interface FolderTrustRequest {
  workspace: string
  cwd: string
  configKinds: unknown
}

export interface PlanReviewRequest {
  toolCallId: string
  title: string
  markdown: string
  wire(decision: PlanDecision): unknown
}

export type PlanDecision = { kind: 'accept'; optionId?: string } | { kind: 'reject' | 'cancel'; feedback?: string }

export interface ElicitationRequest {
  request: { message: string; requestedSchema: ElicitationSchema; [member: string]: unknown }
  wire(response: ElicitationResponse): unknown
}

export type AcpExtensionRequest =
  | (ExtensionRequest<'folder-trust', (params: unknown) => FolderTrustRequest | null, boolean> & {
      /** Whether the program refuses the folder whatever Orvane says. */
      refused(env: Environment, workspace: string): boolean
    })
  | Omit<ExtensionRequest<'plan-review', (params: unknown) => PlanReviewRequest | null, never>, 'wire'>
  | Omit<
      ExtensionRequest<'elicitation', (params: unknown, sessionId: string) => ElicitationRequest | null, never>,
      'wire'
    >

/** How a background sub-agent is reached, stopped and written to. */
export interface SubagentRelay extends Partial<SubagentRelaySupport> {
  /**
   * How a sub-agent's address is found. `bridge-background`: the agent is asked for it. `thread-path`: it is that of
   * the linked session.
   */
  resolve: 'bridge-background' | 'thread-path'
  /** `bridge`: the agent is asked to stop it. `parent`: the agent is prompted to. */
  stop: 'bridge' | 'parent'
}

export interface PlanReview {
  /** A turn that ends in the plan mode is shown as a proposed plan. */
  source?: 'plan-mode-turn' | (string & {})
  planModeId?: string
  /** The mode that the session is in after an approval, by the id of the chosen option. */
  approveOptionModes?: Readonly<Record<string, { modeId: string; agentPublishesModeUpdate?: boolean }>>
  /** The mode in which a session goes on that was in one of `fromModeIds` as its plan was approved. */
  implementMode?: { fromModeIds: readonly string[]; modeId: string }
}
