import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { ChatSessionCallbacks } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ChatSessionServices } from '#backend/agents/sessions/chat/session-services.ts'
import { ChatSession } from '#backend/agents/sessions/chat/state.ts'
import type { TaskResource } from '#backend/agents/sessions/context/task-resources.ts'
import type { TerminalSubmissionRecovery } from '#backend/agents/sessions/submissions/submission-recovery.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { PlaceTrust } from '#backend/repos/provenance/provenance.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import type { TranscriptSearch } from '#backend/storage/search/transcript-search.ts'
import type { OrbiterLifecycle } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import type { AgentTerminals } from './ports/agent-terminals.ts'
import type { ObservedConversations } from './ports/observed-conversations.ts'
import type { SelectableAccounts } from './ports/selectable-accounts.ts'
import type { SessionInbox } from './ports/session-inbox.ts'
import type { SessionPlaces, CatchUpWorktree } from './ports/session-places.ts'
import type { TerminalAgents } from './ports/terminal-agents.ts'
import type { TranscriptFeeds } from './ports/transcript-feeds.ts'
import type { KeptTranscriptFiles } from './ports/transcript-files.ts'
import type { ConversationProof } from './records/stored-conversation.ts'
import type { AgentVersions } from '#backend/agents/launch/discovery/agent-versions.ts'

/** The services that the manager stands on. */
export interface ManagerPorts {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  launching: AgentLaunching
  /** The services of every chat session. */
  chat: ChatSessionServices
  /** Services that follow chats themselves. */
  observeChats: ChatObservers
  agentVersions: AgentVersions
  /**
   * The folder for the attachments of a task's sessions, each of which has a folder of its own there. Null stands for
   * sessions without a task.
   */
  attachmentRootOf: (taskId: string | null) => string
  /** Finds out to which account a conversation belongs, where the row doesn't say. */
  proveConversation: (sessionId: string, conversationId: string) => Promise<ConversationProof | undefined>
  /** The Orbiters of agents. Undefined: agents end with the back end. */
  orbiters: OrbiterLifecycle | undefined
  places: SessionPlaces
  placeTrust: Pick<PlaceTrust, 'assertMayRun' | 'findUntrusted'>
  /** Completes, or takes back, what a crash has cut off in a checkout. Never fails. */
  finishCheckout: (path: string) => Promise<void>
  catchUpWorktree: CatchUpWorktree
  terminals: TerminalAgents
  agentTerminals: AgentTerminals
  observed: ObservedConversations
  /** Makes a session of a conversation that an agent program stored. It checks its argument. */
  resumeDiscoveredSession: (conversation: Record<string, unknown>) => Promise<unknown>
  feeds: TranscriptFeeds
  transcripts: KeptTranscriptFiles
  inbox: SessionInbox
  /** Keeps prompts that may not have reached a terminal. */
  submissions: Pick<TerminalSubmissionRecovery, 'clearAllTerminalSubmissions' | 'list' | 'save'>
  /** The accounts that sessions can go over to. */
  accounts: SelectableAccounts
  /** The resources of a task, as its agents are told of them. */
  listTaskResources: (taskId: string) => readonly TaskResource[]
  search: SearchHooks
  insights: InsightsHooks
  /**
   * The folders in which chats of the docked assistant work, and in which their uploads lie. Undefined: there are no
   * such chats.
   */
  panelChats: { workspace: string; stagingRoot: string } | undefined
  /** How urgently a session waits for the user's approval, if it does. */
  awaitingApprovalOf: (sessionId: string) => string | undefined
  /** Called when the user has looked at news of a session that doesn't run. */
  noteSeen: (sessionId: string) => void
  track: TrackUsage | undefined
  /** Called with every update of a chat before it is stored. */
  observeUpdate: (sessionId: string, update: SessionUpdate, at: string) => void
  /** Keeps the links of a task to the pages that its agents publish. Answers what an update has changed. */
  observeArtifact: (session: ChatSession, update: SessionUpdate) => ArtifactChange | null
  /** Called when tasks were archived, so that a list without their sessions is announced. */
  onTasksArchived: (taskIds: string[]) => unknown
  /** What is known of the prompt cache of the session's account. */
  promptCacheOf: (record: SessionRecord) => SessionRecord['promptCache']
}

export interface ArtifactChange {
  kind: 'published' | 'deleted'
  url: string
}

export type ChatObservers = Pick<
  ChatSessionCallbacks,
  'onFileWrite' | 'onModeLoweringFailed' | 'onPublishedPr' | 'onQuotaHoldChange' | 'onSubagentRunEnded'
>
export type SearchHooks = Pick<
  TranscriptSearch,
  | 'turnLanded'
  | 'logRewritten'
  | 'logCleared'
  | 'beforeSessionsDeleted'
  | 'bindTerminalConversation'
  | 'terminalTurnLanded'
  | 'terminalProcessEnded'
>
export type InsightsHooks = Pick<
  InsightsService,
  'turnChanged' | 'turnCompleted' | 'beforeSessionsDeleted' | 'sessionLogRewritten'
>
