import type { TableContext } from '../table-context.ts'

/** A conversation that a session has left by a rewind. */
export interface RewoundConversation {
  adapterId: string
  platformId: string
  sessionId: string
  rewoundAt: string
}

export interface RewoundConversationStore {
  rewoundConversations: {
    record(conversation: RewoundConversation): void
    /** The conversations by their keys. Discovery counts them as known, and doesn't offer them as new sessions. */
    knownKeys(): Pick<RewoundConversation, 'adapterId' | 'platformId'>[]
    /** The entries of a session, for `restore` after the session's row was replaced. @uncalled */
    snapshotFor(sessionId: string): RewoundConversation[]
    restore(conversations: RewoundConversation[]): void
  }
}

export function createRewoundConversationStore({ db, transaction }: TableContext): RewoundConversationStore {
  // A conversation that another session rewound last belongs to that one.
  const save = db.prepare(`
    INSERT INTO rewound_conversations (adapter_id, platform_id, session_id, rewound_at) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET session_id = excluded.session_id, rewound_at = excluded.rewound_at`)
  const selectKeys = db.prepare<Pick<RewoundConversation, 'adapterId' | 'platformId'>>(
    'SELECT adapter_id AS adapterId, platform_id AS platformId FROM rewound_conversations',
  )
  const selectForSession = db.prepare<RewoundConversation>(`
    SELECT adapter_id AS adapterId, platform_id AS platformId, session_id AS sessionId, rewound_at AS rewoundAt
    FROM rewound_conversations WHERE session_id = ? ORDER BY rewound_at, platform_id`)

  const record = ({ adapterId, platformId, sessionId, rewoundAt }: RewoundConversation) =>
    void save.run(adapterId, platformId, sessionId, rewoundAt)

  return {
    rewoundConversations: {
      record,
      knownKeys: () => selectKeys.all(),
      snapshotFor: (sessionId) => selectForSession.all(sessionId),
      restore(conversations) {
        if (conversations.length > 0) transaction(() => conversations.forEach(record))
      },
    },
  }
}
