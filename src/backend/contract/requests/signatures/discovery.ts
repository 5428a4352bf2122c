/*
 * Types the requests that list conversations, read their history and turn one into a session. The
 * listings answer `DiscoveredConversation` entries, the history reads take a
 * `ConversationIdentity`, and both resuming and adopting end in a `SessionRecord`. These are types
 * alone, so nothing here checks an argument at run time.
 */
import type {
  ConversationIdentity,
  DiscoveredConversation,
  DiscoveredResume,
  ExternalSessionMove,
  ResumableSessionsOptions,
} from '#common/agents/discovered-conversation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'

/** Conversations that were begun outside of Orvane, and the hooks that tell of them. */
export interface DiscoverySignatures {
  'agent.listDiscoveredSessions': (
    cwd: string | null,
    includeSpawnScanners?: boolean,
    forSessionId?: string,
  ) => { sessions: DiscoveredConversation[] }
  'agent.listResumableSessions': (options?: ResumableSessionsOptions) => {
    sessions: DiscoveredConversation[]
    /**
     * Belongs to this listing alone: `agent.listDiscoveredSessions` answers its `sessions` without
     * such a flag.
     */
    truncated: boolean
  }
  'agent.getDiscoveredSessionHistory': (identity: ConversationIdentity) => SessionHistoryPage
  'agent.getQualifiedDiscoveredSessionHistory': (identity: ConversationIdentity) => SessionHistoryPage
  'agent.resumeDiscoveredSession': (input: DiscoveredResume) => SessionRecord
  'agent.adoptExternalSession': (input: ExternalSessionMove) => SessionRecord
  'app.repairHooks': (adapterId?: string) => { registered: boolean; hooksInstalled: boolean }
}
