import type { Environment } from '../agent-adapter.ts'
import type { HomeLayout } from './account-homes.ts'
import type { ExternalTranscripts } from './transcripts.ts'

/** The accounts of the program, and the conversations that it stores itself. */
export interface HistoryMembers {
  /** Where an account's files lie. Needed for several accounts, and for a home that the user chose in the settings. */
  homeLayout?: HomeLayout
  supportsMultiAccount?: boolean
  /** An account may share the conversations of the program's own login. */
  supportsSharedHistory?: boolean
  accountTranscripts?: {
    /** The conversations in an account's history; undefined when that cannot be told. */
    listIds(accountId: string | null): ReadonlySet<string> | undefined | Promise<ReadonlySet<string> | undefined>
  }
  /**
   * The folder of an account's conversations. Without it, a conversation is known by its id alone, whichever account it
   * belongs to.
   */
  conversationStore?: (account: { accountId: string | null; env: Environment }) => string
  resolveUserHomePath?: () => string
  /** Each account needs a model list of its own; an unknown model then refuses the launch. */
  requiresOwnCatalog?: boolean
  externalTranscripts?: ExternalTranscripts
  listExternalSessions?: (folder: string, stores: readonly ConversationStore[]) => Promise<StoredConversation[]>
  findExternalSession?: (
    conversationId: string,
    stores: readonly ConversationStore[],
    folder?: string,
  ) => Promise<StoredConversation | undefined>
  listExternalSessionsShallow?: (
    stores: readonly ConversationStore[],
    limits: { sinceMs: number; cap: number },
  ) => Promise<RecentTranscript[]>
  /** Whether the file of a recent conversation holds nothing but what a script asked once. */
  isOneShotTranscript?: (filePath: string) => Promise<boolean>
  /** `explicit`: a copy of a conversation is resumed only when the user chose it. */
  resumeSourceCopies?: 'explicit' | (string & {})
  /** Listing starts the program, so a scan of a folder leaves this agent out. */
  externalScanSpawnsProcess?: boolean
  /** Continues a copy of a conversation from one of its messages; without it, nothing can be rewound. */
  forkAtMessage?: (request: ForkRequest) => Promise<string | undefined>
  /** Called when the back end shuts down. */
  disposeHistory?: () => void
}

export interface ForkRequest {
  conversationId: string | undefined
  /** The last message of the agent that the copy keeps. */
  messageId: string
  /** The title of the conversation, which the copy is to have too. */
  title: string
  worktreePath: string
  accountId: string | null
  env: Environment
}

/** One account's conversations, as a listing is given them. */
export interface ConversationStore {
  accountId: string | null
  env: Environment
  conversationScope?: string
}

export interface StoredConversation {
  sessionId: string
  cwd: string
  /** Milliseconds. */
  lastActiveAt: number
  title?: string | null
  accountId?: string | null
  [member: string]: unknown
}

export interface RecentTranscript {
  accountId: string | null
  /** When it was last active, in milliseconds. */
  lastActiveAt: number
  filePath: string
}
