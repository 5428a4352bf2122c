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
  /** Handed to every chat session. */
  chat: ChatSessionServices
  /** What other services want to hear of chats themselves. */
  observeChats: ChatObservers
  agentVersions: AgentVersions
  /** Where the attachments of a task's sessions lie, each in a folder of its own. Null: sessions without a task. */
  attachmentRootOf: (taskId: string | null) => string
  /** Finds out whose a conversation is, where the row doesn't say. */
  proveConversation: (sessionId: string, conversationId: string) => Promise<ConversationProof | undefined>
  /** Undefined: agents end with the back end. */
  orbiters: OrbiterLifecycle | undefined
  places: SessionPlaces
  placeTrust: Pick<PlaceTrust, 'assertMayRun' | 'findUntrusted'>
  /** Completes, or takes back, what a crash cut off there. Never fails. */
  finishCheckout: (path: string) => Promise<void>
  catchUpWorktree: CatchUpWorktree
  terminals: TerminalAgents
  agentTerminals: AgentTerminals
  observed: ObservedConversations
  /** Makes a session of a conversation that an agent program stored; checks what it is given. */
  resumeDiscoveredSession: (conversation: Record<string, unknown>) => Promise<unknown>
  feeds: TranscriptFeeds
  transcripts: KeptTranscriptFiles
  inbox: SessionInbox
  /** Keeps prompts that may not have reached a terminal. */
  submissions: Pick<TerminalSubmissionRecovery, 'clearAllTerminalSubmissions' | 'list' | 'save'>
  /** The accounts that sessions can go over to. */
  accounts: SelectableAccounts
  /** What lies in a task for its agents. */
  listTaskResources: (taskId: string) => readonly TaskResource[]
  search: SearchHooks
  insights: InsightsHooks
  /** Where chats of the docked assistant work, and where what is uploaded for them lies. Undefined: there are none. */
  panelChats: { workspace: string; stagingRoot: string } | undefined
  /** How urgently the user's approval is waited for. */
  awaitingApprovalOf: (sessionId: string) => string | undefined
  /** Learns that the user has looked at news of a session that doesn't run. */
  noteSeen: (sessionId: string) => void
  track: TrackUsage | undefined
  /** Sees every update of a chat before it is stored. */
  observeUpdate: (sessionId: string, update: SessionUpdate, at: string) => void
  /** Keeps the links of a task to the pages that its agents publish; answers what an update changed. */
  observeArtifact: (session: ChatSession, update: SessionUpdate) => ArtifactChange | null
  /** Learns that tasks were archived, once the list without their sessions is due. */
  onTasksArchived: (taskIds: string[]) => unknown
  /** What is known of the prompt cache that the session's account has with its agent. */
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
